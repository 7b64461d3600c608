const ENGLISH =
  /(?:(?<!\s)\s+)?(?:,\s*)?(?<![\p{L}\p{N}'’])(?:u+m+|u+h+m?|e+r+m+|h+m+|a+h+|er)(?![\p{L}\p{N}'’])\s*,?\s*/giu
const JAPANESE = /(?<=^|[、。，,!?！？\s])(?:えーっと|えーと|えっと|えー+|うーん|あのー+|あのう)[、,]?/g
// "あの" alone is also "that"; the comma tells the hesitation
const ANO = /(?<=^|[、。!?！？] *)あの[、,] */g

export function removeFillers(text: string): string {
  return text.replace(ENGLISH, ' ').replace(JAPANESE, '').replace(ANO, '')
}
