{"Effect": "PostEffect_CopyMap", "Samplers": ["s_EyeMap"]}
