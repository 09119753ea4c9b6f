{"Effect": "PostEffect_DrawLinearZ", "Samplers": ["s_ZMap"]}
