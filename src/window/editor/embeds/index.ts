export { embedLayer, refreshEmbeds, touches, type EmbedLayer } from './embed-layer.ts'
export { drawnEmbedTexts, embedTexts, type EmbedText } from './embed-texts.ts'
