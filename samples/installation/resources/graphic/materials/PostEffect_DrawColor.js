{"Effect": "PostEffect_DrawColor"}
