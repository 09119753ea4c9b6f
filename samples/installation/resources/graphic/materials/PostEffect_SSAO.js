{"Effect": "PostEffect_SSAO", "Samplers": ["s_ZMap", "s_NormalMap"]}
