/** Within a sentence, before another capital: "Um Kulthum". "So, Um, yes" has none. */
const NAME = String.raw`(?<=[^\s.!?…。！？][ \t]+)\p{Lu}\p{L}*[ \t]+\p{Lu}\p{L}`
const hesitation = (sounds: string) =>
  new RegExp(
    String.raw`(?:(?<!\s)\s+)?(?:,\s*)?(?<![\p{L}\p{N}'’]|[\p{L}\p{N}]-)(?!${NAME})(?:${sounds})(?![\p{L}\p{N}'’]|-[\p{L}\p{N}])\s*,?\s*(?:[-–—]+\s+)?`,
    'gu',
  )
// not "ER" or "HM", which are abbreviations, nor the "uh" of "uh-huh"
const ENGLISH = hesitation('[Uu]+m+|[Uu]+h+m?|[Ee]+r+m+|[Hh]+m+|[Aa]+h+|[Ee]r')
/** Words of no language: "um" and "er" are German, "ah" is said on purpose in many. */
const ANY_LANGUAGE = hesitation('[Uu]+hh+|[Uu]+h+m+|[Hh]+mm+')
/** Not the words of "Hi, my name is". */
const ADDRESSED = String.raw`(?!I\b)\p{Lu}[\p{L}.'’-]*|all|again|and|both|every(?:one|body)|folks|guys|team|there`
/** The comma behind it is no filler's: "Dear Jonas, um, thank you". */
const SALUTATION = new RegExp(
  String.raw`(?:^|[.!?…\n]\s*)(?:[Dd]ear(?: [\p{L}.'’-]+){0,3}|(?:[Hh]i|[Hh]ey|[Hh]ello|[Gg]ood \p{L}+)(?: (?:${ADDRESSED}))*)$`,
  'u',
)
/** Stands in a filler's place. */
const GAP = '\uE004'
/** "Um." between two sentences leaves no full stop of its own. That of ".env" is none. */
const WHOLE_SENTENCE = /(?<=^|[.!?…。！？\n])\uE004+[.!?…]+(?!\p{L})/gu
const BEFORE_MARK = /,?\uE004+(?=[,.!?;:](?!\p{L}))/gu
const JAPANESE = /(?<=^|[、。，,!?！？\s])(?:えーっと|えーと|えっと|えー+|うーん|あのー+|あのう)[、,]?/g
// "あの" alone is also "that"; the comma tells the hesitation
const ANO = /(?<=^|[、。!?！？] *)あの[、,] */g

/** Japanese beside it does no harm: it has no words in Latin letters. */
export const isEnglish = (languages: readonly string[] = []): boolean =>
  languages.length > 0 && languages.every(language => language === 'en' || language === 'ja')

/** Without `languages` nobody knows what was spoken. */
export function removeFillers(text: string, languages: readonly string[] = []): string {
  const withoutJapanese = text.replace(JAPANESE, '').replace(ANO, '')
  if (languages.length > 0 && !isEnglish(languages)) return withoutJapanese
  return withoutJapanese
    .replace(isEnglish(languages) ? ENGLISH : ANY_LANGUAGE, (filler, at: number, all: string) =>
      filler.startsWith(',') && SALUTATION.test(all.slice(0, at)) ? `,${GAP}` : GAP,
    )
    .replace(WHOLE_SENTENCE, ' ')
    .replace(BEFORE_MARK, '')
    .replaceAll(GAP, ' ')
}
