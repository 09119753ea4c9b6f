{"Effect": "PostEffect_Highlight_Glow", "Technique": "FirstPass", "Samplers": ["s_EyeMap"]}
