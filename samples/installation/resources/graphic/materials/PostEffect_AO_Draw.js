{"Effect": "PostEffect_AO_Draw", "Samplers": ["s_AoMap"]}
