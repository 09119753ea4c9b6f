{"Effect": "PostEffect_Ground_Shadow"}
