{"Effect": "PostEffect_Highlight", "Samplers": ["s_EyeMap"]}
