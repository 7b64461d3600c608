// not "ER" or "HM", which are abbreviations, nor the "uh" of "uh-huh"
const ENGLISH =
  /(?:(?<!\s)\s+)?(?:,\s*)?(?<![\p{L}\p{N}'’]|[\p{L}\p{N}]-)(?:[Uu]+m+|[Uu]+h+m?|[Ee]+r+m+|[Hh]+m+|[Aa]+h+|[Ee]r)(?![\p{L}\p{N}'’]|-[\p{L}\p{N}])\s*,?\s*(?:[-–—]+\s+)?/gu
const JAPANESE = /(?<=^|[、。，,!?！？\s])(?:えーっと|えーと|えっと|えー+|うーん|あのー+|あのう)[、,]?/g
// "あの" alone is also "that"; the comma tells the hesitation
const ANO = /(?<=^|[、。!?！？] *)あの[、,] */g

export function removeFillers(text: string): string {
  return text.replace(ENGLISH, ' ').replace(JAPANESE, '').replace(ANO, '')
}
