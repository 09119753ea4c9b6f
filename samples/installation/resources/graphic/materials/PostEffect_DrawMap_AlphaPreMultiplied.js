{"Effect": "PostEffect_DrawMap", "Technique": "Effect", "Samplers": ["s_SourceTex"]}
