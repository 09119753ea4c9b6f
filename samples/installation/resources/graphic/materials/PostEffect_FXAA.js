{"Effect": "PostEffect_FXAA", "Samplers": ["s_EyeMap"]}
