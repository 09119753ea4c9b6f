{"Effect": "PostEffect_DrawMap", "Technique": "Alpha", "Samplers": ["s_SourceTex"]}
