{"Effect": "PostEffect_ColorProcessing"}
