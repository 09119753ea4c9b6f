{"Effect": "PostEffect_DrawMap", "Technique": "AlphaPreMultiplied", "Samplers": ["s_SourceTex"]}
