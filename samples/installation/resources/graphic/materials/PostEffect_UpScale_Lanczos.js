{"Effect": "PostEffect_DrawMap", "Technique": "Replace", "Samplers": ["s_SourceTex"]}
