import { clausesOf, phraseList, wordSet } from './phrase-list.ts'

export const EMPLOYMENT_PREDICATES = wordSet('employer role title job_title position company job')

const PAST_EMPLOYMENT_PATTERN = phraseList(
  String.raw`used to, formerly, former, previously, ex-\w+, was (at|with|working|employed|the|a|an), were (at|with)
  (?<!(has|have|'ve) )worked, quit, left, retired, resigned, laid off, fired, last day, no longer, anymore
  back when, before (i|he|she|they) (joined|moved|started), stayed at, spent \S+ years`,
  String.raw`働いてた, 働いていた, 働いてました, 働いていました, 働いてらした, 働いておりました
  勤めてた, 勤めていた, 勤めてました, 勤めていました, 勤務していた, 勤務してました, 在籍していた
  元々, もともと, 以前, 前は, 前職, 昔, 辞め, 退職, やめた, やめて, 卒業, \d年(ぐらい|くらい|ほど|間)?[働勤]`,
)

const PRESENT_EMPLOYMENT_PATTERN = phraseList(
  String.raw`(has|have|'ve) worked, been working, since (19|20)\d\d, i'm, he's, she's, they're, we're, it's, is, are, am
  work(s|ing)?, currently, now, today, join(s|ing|ed)?, start(s|ing)?, (take|takes|taking) over, lead(s|ing)?
  run(s|ning)?, heads?, manag(e|es|ing), owns?, (co-?)?founder, ceo, cto, cfo, coo, president, director
  here at, our (team|company|side)`,
  `働いています, 働いてます, 働いている, 働いてる, 勤めています, 勤めてる, 勤めている, 勤務しています, 勤務している
  所属, 在籍しています, 在籍している, 現在, 今は, 今、, いまは, 入社します, 入社しました, 担当しています, 担当してます
  代表を, 代表です, 社長です, です。?$`,
)

const NOW_WORDS = phraseList('now, currently, today, these days', '現在, 今は, いまは')

/** The clauses that name an employer. */
function clausesAboutName(text: string, name: string | null): string[] {
  const whole = name?.trim().toLowerCase()
  if (!whole) return [text]
  const first = whole.split(/\s+/)[0]!
  const probe = first.length >= 3 ? first : whole
  const clauses = clausesOf(text).filter(clause => clause.toLowerCase().includes(probe))
  return clauses.length ? clauses : [text]
}

export function classifyEmploymentTense(
  texts: readonly string[],
  name: string | null,
): 'past' | 'present' | 'unknown' {
  const clauses = texts.filter(Boolean).flatMap(text => clausesAboutName(straightApostrophes(text), name))
  const isPast = (clause: string) => PAST_EMPLOYMENT_PATTERN.test(clause) && !NOW_WORDS.test(clause)
  if (clauses.some(clause => !isPast(clause) && PRESENT_EMPLOYMENT_PATTERN.test(clause))) return 'present'
  return clauses.some(isPast) ? 'past' : 'unknown'
}

const straightApostrophes = (text: string) => text.replaceAll('’', "'")
