// not "ER" or "HM", which are abbreviations, nor the "uh" of "uh-huh"
const ENGLISH =
  /(?:(?<!\s)\s+)?(?:,\s*)?(?<![\p{L}\p{N}'’]|[\p{L}\p{N}]-)(?:[Uu]+m+|[Uu]+h+m?|[Ee]+r+m+|[Hh]+m+|[Aa]+h+|[Ee]r)(?![\p{L}\p{N}'’]|-[\p{L}\p{N}])\s*,?\s*(?:[-–—]+\s+)?/gu
/** Stands in a filler's place. */
const GAP = '\uE004'
/** "Um." between two sentences leaves no full stop of its own. */
const WHOLE_SENTENCE = /(?<=^|[.!?…。！？\n])\uE004+[.!?…]+/g
const JAPANESE = /(?<=^|[、。，,!?！？\s])(?:えーっと|えーと|えっと|えー+|うーん|あのー+|あのう)[、,]?/g
// "あの" alone is also "that"; the comma tells the hesitation
const ANO = /(?<=^|[、。!?！？] *)あの[、,] */g

export function removeFillers(text: string): string {
  const english = text.replace(ENGLISH, GAP).replace(WHOLE_SENTENCE, ' ').replaceAll(GAP, ' ')
  return english.replace(JAPANESE, '').replace(ANO, '')
}
