{"Effect": "PostEffect_Highlight_Glow", "Technique": "Spread", "Samplers": ["s_EyeMap"]}
