/*
 * Feeds hand-made pieces to UtteranceAssembler, and in the last test to groupBatchTokens, and
 * compares the lines that come out. Ids count up from "id0", so a test can see whether a line kept
 * its id from the first guess to the final text or was replaced by another.
 */
import { expect, test } from 'vitest'
import { groupBatchTokens } from './batch-lines.ts'
import type { LineContext, SttToken } from './tokens.ts'
import { UtteranceAssembler } from './utterance-assembler.ts'

function assembler(context: Partial<LineContext> = {}) {
  let made = 0
  return new UtteranceAssembler(() => `id${made++}`, {
    language: 'en',
    inPerson: false,
    offsetSec: 0,
    ...context,
  })
}

/** "1 Good" is a settled piece of speaker 1, "1? Good" a guess. */
function said(piece: string, start_ms = 0, end_ms = start_ms + 100): SttToken {
  // Splits at the first blank only: "1  morn" gives speaker 1 and " morn", whose own blank begins
  // a new word. A piece that starts with a blank names no speaker and is settled.
  const [speaker = '', text = ''] = piece.split(/ (.*)/s)
  return {
    text,
    start_ms,
    end_ms,
    speaker: speaker.replace('?', '') || undefined,
    is_final: !speaker.endsWith('?'),
  }
}

const texts = (lines: { text: string }[]) => lines.map(line => line.text)

test('a guess, its settled words and the final line are one line that grows', () => {
  const lines = assembler({ offsetSec: 10 })
  const guess = lines.ingest([said('1? Good mor')]).interims[0]!
  const settled = lines.ingest([said('1 Good'), said('1?  morn', 100)]).interims[0]!
  lines.ingest([said('1  morn', 100), said('1 ing.', 200, 350)])
  const final = lines.flush()!
  expect([guess.id, settled.id, final.id]).toEqual(['id0', 'id0', 'id0'])
  expect(texts([guess, settled, final])).toEqual(['Good mor', 'Good morn', 'Good morning.'])
  // The offset of 10 s is added to the service's times: 0 ms becomes 10 and 350 ms becomes 10.35.
  expect(final).toMatchObject({ start: 10, end: 10.35, is_final: true, speaker_id: 0, channel: 0 })
  // Each piece stays a word of its own; "ing." has no blank before it, so the text joins it to
  // "morn".
  expect(final.words.map(({ word, sp }) => [word, sp])).toEqual([
    ['Good', true],
    ['morn', true],
    ['ing.', false],
  ])
})

test('at the end of a connection only what is settled becomes final', () => {
  const lines = assembler()
  lines.ingest([said('1 We'), said('1?  need', 100), said('2? Yes', 400)])
  // The guess " need" continues the settled line of speaker 1, so it isn't a line of nothing but a
  // guess.
  expect(texts(lines.guessedLines())).toEqual(['Yes'])
  expect(lines.flush()?.text).toBe('We')
  expect(lines.flush()).toBeNull()
})

test('a line ends with a pause of more than 1.2 s, or when somebody else speaks', () => {
  const lines = assembler()
  // The pause before "two" is exactly 1200 ms and doesn't split the line; the one before "Three"
  // is 1201 ms and does. The last piece names nobody and goes to whoever spoke last.
  const { finals, interims } = lines.ingest([
    said('1 One', 0, 1000),
    said('1  two', 2200, 2400),
    said('1 Three', 3601, 3700),
    said('2 Four', 3700, 3800),
    said(' , five', 3800, 3900),
  ])
  expect(texts(finals)).toEqual(['One two', 'Three'])
  expect(interims).toMatchObject([{ text: 'Four, five', speaker_id: 1, channel: 1, is_final: false }])
})

test('somebody who never pauses gets a new line after a sentence, at worst after a word', () => {
  const speak = (sentence: string) => {
    const lines = assembler()
    // 400 pieces of half a second, 200 s without a pause. Every 40th may end a sentence, so
    // sentences end at 20, 40, 60 and 80 s, and so on.
    const spoken = Array.from({ length: 400 }, (_, i) =>
      said(`1 ${i % 4 === 1 ? 's' : ` word${i % 40 === 39 ? sentence : ''}`}`, i * 500, i * 500 + 500),
    )
    return lines.ingest(spoken).finals.map(line => line.end)
  }
  // The piece at 60 s is not yet past the limit, so the first cut comes after the next sentence,
  // at 80 s. The second line starts there and ends at 160 s.
  expect(speak('.')).toEqual([80, 160])
  expect(speak('。')).toEqual([80, 160])
  // The piece at 120 s isn't over the limit and the one at 120.5 s continues a word, so the cut
  // comes at 121 s.
  expect(speak('')).toEqual([121])
  // Past 60 s a full stop ends the line only if a new word follows. "50." has no blank before it,
  // so "3." doesn't count as an end.
  const price = [
    said('1 It costs', 0, 61_000),
    said('1  3.', 61_000),
    said('1 50.', 61_100),
    said('1  Good', 61_200),
  ]
  expect(texts(assembler().ingest(price).finals)).toEqual(['It costs 3.50.'])
})

test('an interim line is told when it changed, and again after it was given up or got a final line', () => {
  const lines = assembler()
  const told = (...tokens: SttToken[]) => texts(lines.ingest(tokens).interims)
  expect(told(said('1? Yes'), said('2? No'))).toEqual(['Yes', 'No'])
  expect(told(said('1? Yes'), said('2? No, no'))).toEqual(['No, no'])
  // Speaker 1's guess is gone and leaves an empty line; "No, no" hasn't changed and isn't told.
  expect(told(said('2? No, no'))).toEqual([''])
  expect(told(said('1? Yes'))).toEqual(['', 'Yes'])
  expect(told(said('1 Yes', 0, 100))).toEqual([])
  // The pause makes the first "Yes" final. What was shown for it is forgotten then, so the same
  // text is told anew.
  expect(told(said('1 Yes', 5000, 5100))).toEqual(['Yes'])
})

test('words that turn out to be somebody else’s leave no line of the first guess behind', () => {
  const lines = assembler()
  lines.ingest([said('1 We met.')])
  const guess = lines.ingest([said('2?  We will ship in May', 100)]).interims[0]!
  const settled = lines.ingest([said('1  We will not ship in May.', 100)]).interims
  // The guess under speaker 2 is withdrawn by its id, and the words join the line of speaker 1
  // that was still open.
  expect(settled[0]).toMatchObject({ id: guess.id, text: '', is_final: true })
  expect(settled[1]).toMatchObject({ speaker_id: 0, text: 'We met. We will not ship in May.' })
  expect(lines.ingest([said('2? Fine', 900)]).interims[0]?.id).not.toBe(guess.id)
})

test('the built-in recogniser tells who spoke at the end of a stretch, whose line stays the one that was shown', () => {
  const lines = assembler()
  const told = (...tokens: SttToken[]) => {
    const { finals, interims } = lines.ingest(tokens.map(token => ({ ...token, is_stand_in: true })))
    return [...finals, ...interims].map(({ id, speaker_id, text }) => [id, speaker_id, text])
  }
  expect(told(said('1 We met.'))).toEqual([['id0', 0, 'We met.']])
  expect(told(said('1? Yes. In', 200))).toEqual([['id1', 0, 'Yes. In']])
  // The guess was shown as id1 under index 0. The first settled piece takes over that id although
  // somebody else said it; none is left for the second, which gets a new one.
  expect(told(said('2 Yes.', 200), said('3 In May.', 300))).toEqual([
    ['id1', 1, 'Yes.'],
    ['id2', 2, 'In May.'],
  ])
})

test('a line is final after some silence, though nobody else speaks', () => {
  const lines = assembler()
  lines.ingest([said('1 Good bye.', 0, 1000)], 1200)
  // Speech ended at 1000 ms, so 4000 is exactly 3 s of silence, and the line ends only with more
  // than that.
  expect(lines.ingest([], 4000)).toEqual({ finals: [], interims: [] })
  expect(lines.ingest([], 4001)).toMatchObject({ finals: [{ text: 'Good bye.' }], interims: [] })
  expect(lines.ingest([], 9000)).toEqual({ finals: [], interims: [] })
})

test('marks, blanks and translations of the service are no lines', () => {
  const lines = assembler()
  const translated = { ...said('1 Bonjour'), translation_status: 'translation' }
  // The piece of a single blank counts as spoken and opens a run, but its text is empty once
  // trimmed, so neither ingest nor flush gives a line.
  const silent = [said('1 <end>'), said('1 '), said('1  '), said('1 <fin>'), translated]
  expect(lines.ingest(silent)).toEqual({ finals: [], interims: [] })
  expect(lines.flush()).toBeNull()
})

test('in one room no voice is known to be the user', () => {
  const lines = assembler({ inPerson: true })
  lines.ingest([said('1 Hello')])
  expect(lines.flush()).toMatchObject({ speaker_id: 0, channel: 1 })
})

test('a finished recording has a line for each turn, whatever the pauses', async () => {
  // "Hel" and "lo" are almost nine seconds apart and still make one line. A mark is left out only
  // when it is the whole piece, so "Hi <end>" keeps its own.
  const tokens = [
    said(' Hel'),
    said(' lo', 9000),
    said('2 Hi <end>', 9100),
    said('2 <end>'),
    said('3  '),
    said('1 So', 9200),
  ]
  const lines = await groupBatchTokens(tokens, { inPerson: false, id: n => `line${n}` })
  expect(lines.map(({ id, speaker_id, text, start }) => [id, speaker_id, text, start])).toEqual([
    ['line0', 0, 'Hello', 0],
    ['line1', 1, 'Hi <end>', 9.1],
    ['line2', 0, 'So', 9.2],
  ])
})
