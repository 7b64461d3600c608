/** Which meetings a question is about when it names a time and nothing else: "What happened this week?" */
import { localDay } from '../../../common/clock.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import type { TimeRange } from '../../../common/memory/search.ts'
import { dateInRange, parseTimePhrase } from '../../../common/questions/time-phrases.ts'
import { newestFirst } from '../db/times.ts'
import { contentTerms, dropGenericVerbs } from '../search/question/terms.ts'

/** Words for meetings in general, and for what is wanted of them. */
const GENERAL =
  /^(?:across|attend(?:ed)?|calls?|conversations?|summar\w*|recap\w*|overview|outline|highlights?|key|main|important|takeaways?|points?|topics?|outcomes?|results?|news|updates?|miss(?:ed)?|new|action|items?|todos?|decisions?|list|today|quick|brief|short|whole|entire|catch|up|follow)$|^[ぁ-ん]+$|会議|ミー|ーテ|ティ|ィン|ング|打ち|ち合|合わ|わせ|商談|面談|内容|要約|概要|要点|まと|出来|来事|話し|話題|決ま|決め|決定|会い|会っ|予定|一覧|今日|本日/

/** Whom a question names, and the meetings with all of them. */
export interface NamedPeople {
  names: readonly string[]
  met: ReadonlySet<string> | null
}

interface AskedPeriod {
  /** What the question means by its time. */
  range: TimeRange | null
  /** Newest first. */
  meetings: MeetingIndexEntry[]
  /** The day may be one to come, so it limits nothing. */
  mayBeNext: boolean
  /** The question asks for nothing in particular, so the meetings themselves are the answer. */
  isGeneral: boolean
  /** It asks for nothing but the meetings with whoever it names: "How many calls did I have with Clara in May?" */
  isOfMeetings: boolean
  /** It asks for the last meeting with somebody, which is part of the answer whatever else is asked. */
  isLastWith: boolean
}

/** Null for a question that names no time. Days are the user's. */
export function askedPeriod(
  question: string,
  meetings: readonly MeetingIndexEntry[],
  now: Date,
  { names, met }: NamedPeople = { names: [], met: null },
): AskedPeriod | null {
  const { range, meant, soft, mayBeNext, lastTime, matched } = parseTimePhrase(question, now.toISOString())
  const isGeneralBut = (names: readonly string[]) =>
    dropGenericVerbs(contentTerms(question, names, [matched ?? ''])).every(term => GENERAL.test(term))
  const [isGeneral, isOfMeetings] = [isGeneralBut([]), isGeneralBut(names)]
  const sorted = meetings.toSorted((a, b) => newestFirst(a.date, b.date))
  if (range) {
    const [asked, around] = [meant, range].map(days => sorted.filter(({ date }) => dateInRange(date, days)))
    // a week that has only begun has little to tell, and who says "three days ago" may have miscounted
    const isLittle = meant?.to === localDay(now) || (soft && asked!.length === 0)
    return {
      range: mayBeNext ? null : meant,
      meetings: isLittle ? around! : asked!,
      mayBeNext,
      isGeneral,
      isOfMeetings,
      isLastWith: false,
    }
  }
  const last = sorted.filter(({ id }) => !met || met.has(id)).slice(0, 1)
  const isLastWith = met !== null && last.length > 0
  return lastTime ? { range: null, meetings: last, mayBeNext, isGeneral, isOfMeetings, isLastWith } : null
}
