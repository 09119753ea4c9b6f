{"Effect": "PostEffect_DrawMap", "Technique": "AlphaMap", "Samplers": ["s_SourceTex"]}
