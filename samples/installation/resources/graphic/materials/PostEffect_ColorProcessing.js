{"Effect": "PostEffect_DrawMap", "Technique": "Replace"}
