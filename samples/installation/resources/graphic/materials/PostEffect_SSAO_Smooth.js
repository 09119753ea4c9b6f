{"Effect": "PostEffect_SSAO_Smooth", "Samplers": ["s_AoMap", "s_ZMap", "s_NormalMap"]}
