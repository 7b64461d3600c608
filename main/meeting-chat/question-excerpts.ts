import { formatElapsed } from '../../common/clock.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { numberedLines } from './numbered-transcript.ts'

const EXCERPT_CONTEXT_LINES = 3
/** The last line may go on for so long after its start. */
const PAST_THE_END_SEC = 120

type QuestionRef = { kind: 'time'; sec: number; label: string } | { kind: 'line'; n: number; label: string }

const CLOCK = /(?<![\d:]|午[前後]\s*)(\d{1,2}):(\d{2})(?::(\d{2}))?(?![\d:]|\s*[ap]\.?m\b)/gi
const JAPANESE_DURATION = /(?<![\d時]\s*)(?:(\d{1,2})\s*時間\s*)?(\d{1,3})\s*分(?:\s*(\d{1,2})\s*秒)?/g
/** "The last 10 minutes" and "5 minutes ago" are spans, and so is "30 minutes" where nothing tells that it is a place. */
const SPAN_BEGINS =
  /(?:最[初後近]|冒頭|[始初]め|はじめ|終わり|前半|後半|直近|過去|残り|あと|[こそ]の|ここ)の?\s*$/
const SPAN_GOES_ON = /^\s*(?:[前後間半]|以[内上下]|未満)/
const IS_PLACE =
  /^(?:\s*の)?\s*(?:[頃台目に]|ころ|ごろ|あたり|辺り|付近|では|から|[〜~]|以降|を?[過す]ぎ|時点|地点|経過|ところ|[箇個]?所|場面|部分|発言|\P{L}*$)/u
const LINE_NUMBERS = [
  /\b(?:line|ln)\.?\s*#?\s*(\d{1,5})\b/gi,
  /\[(\d{1,5})\]/g,
  // "3行で" asks for three lines
  /(\d{1,5})\s*(?:行目|(?<=第\s*\d+\s*)行)/g,
  // after a noun it numbers that: "ticket #42"
  /(?<=(?:^|[^\p{L}\p{N}\s]|\b(?:in|at|on|of|to|from|about|see))\s*)#(\d{1,5})\b/giu,
]

function parseQuestionRefs(question: string): QuestionRef[] {
  const text = question.normalize('NFKC')
  const time = (label: string, hours = '0', minutes = '0', seconds = '0'): QuestionRef => ({
    kind: 'time',
    sec: Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds),
    label,
  })
  return [
    ...[...text.matchAll(CLOCK)].flatMap(([label, a, b, c]) => {
      if (c) return time(label, a, b, c)
      // the page shows "mm:ss", so that is what people quote
      return Number(b) < 60 ? time(label, '0', a, b) : []
    }),
    ...[...text.matchAll(JAPANESE_DURATION)].flatMap(({ 0: label, 1: h, 2: m, 3: s, index }) => {
      const after = text.slice(index + label.length)
      const isSpan = SPAN_BEGINS.test(text.slice(0, index)) || SPAN_GOES_ON.test(after)
      return !isSpan && (s || IS_PLACE.test(after)) ? time(label, h, m, s) : []
    }),
    ...LINE_NUMBERS.flatMap(pattern =>
      Array.from(
        text.matchAll(pattern),
        ([label, n]): QuestionRef => ({ kind: 'line', n: Number(n), label }),
      ),
    ),
  ]
}

/** Models are bad at finding "12:30" in a long transcript, so the lines there are attached to the question. */
export function questionExcerpts({ utterances, speakers }: MeetingChatContext, question: string): string {
  const refs = parseQuestionRefs(question)
  const last = utterances.at(-1)
  if (!last || refs.length === 0) return ''
  const lines = numberedLines(utterances, speakers)
  const indexAt = (sec: number) =>
    sec > Math.floor(last.start) + PAST_THE_END_SEC
      ? -1
      : Math.max(
          0,
          utterances.findLastIndex(({ start }) => Math.floor(start) <= sec),
        )

  const blocks = refs.flatMap(ref => {
    const index = ref.kind === 'line' ? ref.n - 1 : indexAt(ref.sec)
    const line = utterances[index]
    if (!line) return []
    const place = `Line [${index + 1}] at [${formatElapsed(line.start)}]`
    const heading =
      ref.kind === 'line'
        ? `${place}.`
        : `"${ref.label}" is ${formatElapsed(ref.sec)} into the recording. ${place} is the one being spoken then.`
    const around = lines.slice(Math.max(0, index - EXCERPT_CONTEXT_LINES), index + EXCERPT_CONTEXT_LINES + 1)
    return [heading, ...around].join('\n')
  })
  if (blocks.length === 0) return ''
  return [
    'TRANSCRIPT LINES FOR THE TIME OR LINE THIS QUESTION NAMES (copied exactly from the transcript; timestamps are time since the recording started, shown the same way on the page):',
    ...new Set(blocks),
  ].join('\n\n')
}
