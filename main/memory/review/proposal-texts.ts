/*
 * Builds the sentences that proposals show, in English or Japanese, from names, values and dates
 * that the caller passes in. The members of ProposalTexts are pure functions that share the word
 * tables and the clipping helpers above them. Because the finished text is stored, a changed
 * wording reaches new proposals only. The English texts of linkProject and meetingUpdatesTitle
 * must keep their first word, since proposalForReview and proposalTitle tell the language by it.
 */
import { titleIn } from '../../../common/meeting-title.ts'
import { predicateLabel, wordIn } from '../../../common/memory/predicates.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import { relationName } from '../../../common/memory/relation-names.ts'
import type { ItemRow } from '../db/row-types.ts'
import { dayOf } from '../db/times.ts'

/** For each relation type: English while it holds, English once it ended. */
const RELATION_WORDS = new Map([
  ['works_at', ['works at', 'worked at']],
  ['client_of', ['is a client of', 'was a client of']],
  ['partner_of', ['is a partner of', 'was a partner of']],
  ['investor_in', ['invests in', 'invested in']],
  ['friend_of', ['is a friend of', 'was a friend of']],
  ['colleague_of', ['is a colleague of', 'was a colleague of']],
  ['reports_to', ['reports to', 'reported to']],
  ['member_of', ['is a member of', 'was a member of']],
  ['owner_of', ['owns', 'owned']],
  ['introduced_by', ['was introduced by', 'was introduced by']],
  ['family_of', ['is family of', 'is family of']],
  ['knows', ['knows', 'knew']],
])
/**
 * Stands in for a type that the map doesn't have, in the same order: present form at 0, past form
 * at 1.
 */
const CUSTOM_RELATION_WORDS = ['is related to', 'was related to']

const ENTITY_KIND_WORDS = { person: 'person', org: 'organization', project: 'project' }
const ENTITY_KIND_WORDS_JA = { person: '人物', org: '組織', project: 'プロジェクト' }

/**
 * Puts the text on one line, and counts the ellipsis within the limit: with a limit of 60, a text
 * of 61 characters becomes 59 and the ellipsis, while one of 60 stays whole. Null and undefined
 * give an empty string.
 */
function clipText(text: string | null | undefined, limit = 140): string {
  const line = (text ?? '').replace(/\s+/g, ' ').trim()
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line
}

const short = (text: string) => clipText(text, 60)
/**
 * The value is put into Japanese before it is clipped, because a word that was cut short could no
 * longer be looked up.
 */
const valueInJapanese = (value: string) => short(wordIn('ja', value))
const wordsFor = (type: string) => RELATION_WORDS.get(type) ?? CUSTOM_RELATION_WORDS

/**
 * A label wins over the type in both languages. An empty label counts as none, hence || and not
 * ??. English gets the present form here, so texts about the past must pick theirs from wordsFor.
 */
function relationWord(type: string, label: string | null, lang: MemoryLanguage): string {
  return label || (lang === 'ja' ? relationName(type, lang) : wordsFor(type)[0]!)
}

const whichPerson = (name: string, lang: MemoryLanguage) =>
  lang === 'ja' ? `「${name}」はどなたですか？` : `Which ${name}?`

type Told = Pick<ItemRow, 'predicate' | 'statement'>

/** Stored inside a proposal, which so keeps the language that it was written in. */
export const ProposalTexts = {
  relationWord,
  whichPerson,
  identityTitle: whichPerson,
  // The day comes from dayOf, which goes by the local time zone, so a meeting late in the evening
  // isn't dated by its UTC day.
  fromMeeting: (date: string, lang: MemoryLanguage) =>
    lang === 'ja' ? `${dayOf(date)}の会議より` : `From the meeting on ${dayOf(date)}`,
  takenOver: (name: string, date: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `${dayOf(date)}の会議で${name}が引き継いだ可能性があります`
      : `${name} may have taken it over in the meeting on ${dayOf(date)}`,
  fromNote: (lang: MemoryLanguage) => (lang === 'ja' ? 'あなたのメモより' : 'From your note'),
  addItem: (statement: string) => clipText(statement),
  /** Predicates are English, so the Japanese texts tell the statement in their place. */
  supersede: (
    name: string,
    { predicate, statement }: Told,
    before: string,
    after: string,
    lang: MemoryLanguage,
  ) =>
    lang === 'ja'
      ? `${clipText(statement)}（変更前: ${valueInJapanese(before)}）`
      : `${name} ${predicateLabel(predicate)}: ${short(after)} (was ${short(before)})`,
  // Both values are clipped to 60 characters each, so a long entry can't push the other one out of
  // sight.
  conflict: (entered: string, heard: string, date: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `あなたの入力: ${valueInJapanese(entered)}／${dayOf(date)}の会議: ${valueInJapanese(heard)}`
      : `You said ${short(entered)}; the meeting on ${dayOf(date)} says ${short(heard)}`,
  // Without an earlier date the text only states the new one: "Send lease: due 2026-06-14", as
  // against "Send lease: due 2026-06-14 (was 2026-06-12)". The dates are shown as they are passed
  // in, without dayOf.
  newDueDate: (statement: string, before: string | null, after: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `${short(statement)}の期限: ${before ? `${before}から${after}に変更` : after}`
      : `${short(statement)}: due ${after}${before ? ` (was ${before})` : ''}`,
  complete: (statement: string, lang: MemoryLanguage) =>
    `${lang === 'ja' ? '完了にする' : 'Mark done'}: ${clipText(statement)}`,
  // Leaving out the limit passes undefined on, which makes clipText use its default of 140.
  callOff: (statement: string, lang: MemoryLanguage, limit?: number) =>
    `${lang === 'ja' ? '取りやめ' : 'Called off'}: ${clipText(statement, limit)}`,
  replaced: (
    name: string,
    { predicate, statement }: Told,
    before: string,
    after: string,
    lang: MemoryLanguage,
  ) =>
    lang === 'ja'
      ? `「${clipText(statement)}」は終了（現在は${valueInJapanese(after)}）`
      : `${name} ${predicateLabel(predicate)}: no longer ${short(before)} (now ${short(after)})`,
  answered: (question: string, lang: MemoryLanguage) =>
    `${lang === 'ja' ? '解決済み' : 'Answered'}: ${clipText(question)}`,
  // Japanese names both sides and then the relation, so the order of from and to shows the
  // direction there, while the English sentence has the verb between them.
  createRelation: (from: string, type: string, label: string | null, to: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `${from}と${to}: ${relationWord(type, label, lang)}`
      : `${from} ${relationWord(type, label, lang)} ${to}`,
  // A label is free text with no past form, so English puts it in brackets: the label "buys for"
  // gives "was related to (buys for)". Without a label the past form of the type is used, as in
  // "worked at".
  createPastRelation: (
    from: string,
    type: string,
    label: string | null,
    to: string,
    end: string,
    lang: MemoryLanguage,
  ) =>
    lang === 'ja'
      ? `${from}と${to}: 以前の${relationWord(type, label, lang)}（${dayOf(end)}までに終了）`
      : `${from} ${label ? `was related to (${label})` : wordsFor(type)[1]} ${to} (ended by ${dayOf(end)})`,
  // The relation holds up to the end day, so English keeps the present form and adds the day:
  // "Anna works at Acme until" and the date.
  endRelation: (
    from: string,
    type: string,
    label: string | null,
    to: string,
    end: string,
    lang: MemoryLanguage,
  ) =>
    lang === 'ja'
      ? `${from}と${to}の関係（${relationWord(type, label, lang)}）を${dayOf(end)}で終了`
      : `${from} ${relationWord(type, label, lang)} ${to} until ${dayOf(end)}`,
  newEntity: (kind: keyof typeof ENTITY_KIND_WORDS, name: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `新しい${ENTITY_KIND_WORDS_JA[kind]}: ${name}`
      : `New ${ENTITY_KIND_WORDS[kind]}: ${name}`,
  renamed: (formerName: string, name: string, lang: MemoryLanguage) =>
    lang === 'ja' ? `${formerName}の新しい名前: ${name}` : `${formerName} is now called ${name}`,
  deletedName: (date: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `${dayOf(date)}に削除した連絡先と同じ名前です`
      : `You deleted a contact with this name on ${dayOf(date)}`,
  // The summary has to begin with "Link " in English, because withCurrentTitle reads the language
  // from that when it writes the summary again with the present title.
  linkProject: (title: string, project: string, lang: MemoryLanguage) =>
    lang === 'ja'
      ? `「${short(titleIn(lang, title))}」を${project}に紐付け`
      : `Link "${short(title)}" to ${project}`,
  spokenOf: (lang: MemoryLanguage) =>
    lang === 'ja' ? 'この会議で話題になったようです' : 'This meeting seems to speak of it',
  // The same holds for "Updates " here: proposalTitle looks for it in the stored title. The
  // meeting title goes through titleIn for Japanese only.
  meetingUpdatesTitle: (title: string, lang: MemoryLanguage) =>
    lang === 'ja' ? `「${short(titleIn(lang, title))}」からの更新` : `Updates from ${short(title)}`,
  // The name is null when the note has no single contact to be named after, and an empty name is
  // treated alike.
  noteTitle: (name: string | null, lang: MemoryLanguage) => {
    if (lang === 'ja') return name ? `${name}についてのメモ` : 'メモからの更新'
    return name ? `Your note about ${name}` : 'Updates from your note'
  },
  projectTitle: (lang: MemoryLanguage) => (lang === 'ja' ? 'プロジェクトの紐付け' : 'Project links'),
  reasonConsequential: (lang: MemoryLanguage) =>
    lang === 'ja'
      ? '重要な変更なので確認してください'
      : 'This changes something important, so it waits for you',
  reasonConflict: (lang: MemoryLanguage) =>
    lang === 'ja' ? 'あなたの入力と食い違っています' : 'This disagrees with what you entered',
  reasonAmbiguous: (lang: MemoryLanguage) =>
    lang === 'ja' ? '同じ名前の人が複数います' : 'More than one person has this name',
}
