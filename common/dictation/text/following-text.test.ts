/*
 * Checks the whole way from spoken words to the finished field. Each row of a table becomes one
 * test: the words are cleaned, then fitted to what follows, and last joined to what stands before.
 * The order counts, because both later steps judge the text that the earlier one returned. The
 * comparison covers the text on both sides of the caret, so a wrong space or full stop at either
 * joint fails the row.
 */
import { describe, expect, test } from 'vitest'
import type { AppCategory } from '../types.ts'
import { fitToFollowingText } from './following-text.ts'
import { insertSeparator } from './insertion-point.ts'
import { type CleanupContext, cleanForInsert } from './pipeline.ts'

/**
 * Used by the row that says only "My link.", where the snippet's text must come out without a full
 * stop but with a space behind it.
 */
const snippets = [{ trigger: 'my link', text: 'https://a.example/b' }]

/** Lines of "field + dictation => field"; "|" is the caret, and brackets hold the selection. */
function dictate(category: AppCategory, table: string, languages?: string[]) {
  // The separators need a space on each side, and neither may occur within a field or a dictation.
  // Lines are trimmed, so blanks at the end of an expected field can't be tested.
  const rows = table
    .trim()
    .split('\n')
    .map(line => line.trim().split(/ (?:\+|=>) /))
  describe(category, () => {
    for (const [field = '', spoken = '', expected] of rows)
      test(`${field} + ${spoken}`, () => {
        // The first group is lazy, so the first caret counts and a later "|" is plain text, as in
        // the row with "|Rome". A field without caret or brackets would give three empty parts.
        const [, before = '', replaced = '', after = ''] = /^(.*?)(?:\||⟦(.*)⟧)(.*)$/.exec(field) ?? []
        const place = { before, replaced, after }
        const context: CleanupContext = { category, dictionary: [], snippets, languages, ...place }
        // The raw words are needed too: they are compared with the snippet triggers, and their
        // closing mark can show that a sentence was finished.
        const text = fitToFollowingText(cleanForInsert(spoken, context), spoken, context)
        // The selection is left out, because the new text takes its place.
        expect(before + insertSeparator(text, before, category) + text + after).toBe(expected)
      })
  })
}

// A small word or a mark behind the caret continues the sentence, so "On Tuesday." loses its full
// stop before "at noon." Before a capitalised word the length decides: "my friend" has two words
// and joins "Anna", while "the plan for next week." has five and ends its sentence.
dictate(
  'docs',
  `
  First. |Last. + This sentence goes in between. => First. This sentence goes in between. Last.
  First.| Last. + This sentence goes in between. => First. This sentence goes in between. Last.
  First.|Last. + This sentence goes in between. => First. This sentence goes in between. Last.
  |Last. + This one comes first. => This one comes first. Last.
  |at noon. + We meet on Tuesday. => We meet on Tuesday at noon.
  We meet |at noon. + On Tuesday. Bring a pen. => We meet on Tuesday. Bring a pen at noon.
  We meet | at noon. + On Tuesday. => We meet on Tuesday at noon.
  I met |Anna in |Rome. + my friend => I met my friend Anna in |Rome.
  I think |I should go. + that maybe => I think that maybe I should go.
  We meet |Then we eat. + On Tuesday. => We meet on Tuesday. Then we eat.
  I will send you |Anna comes, too. + the plan for next week. => I will send you the plan for next week. Anna comes, too.
  I met ⟦Jonas⟧ Meyer. + the old friend of Mark => I met the old friend of Mark Meyer.
  We have |20 people. + About. => We have about 20 people.
  First. |20 people came. + This goes in between. => First. This goes in between. 20 people came.
  Here is the plan. |https://a.example/b + You can find it here. => Here is the plan. You can find it here. https://a.example/b
  I am in ⟦Rome⟧, then in Pisa. + Bologna. => I am in Bologna, then in Pisa.
  I am in ⟦Rome⟧. + Bologna. => I am in Bologna.
  Are you in ⟦Rome⟧? + Bologna? => Are you in Bologna?
  Let us use ⟦plan A⟧, then. + Plan B. => Let us use Plan B, then.
  Come at ⟦noon⟧, then. + 5 p.m. => Come at 5 p.m., then.
  Come at ⟦noon⟧. + 5 p.m. => Come at 5 p.m.
  ⟦Anna⟧'s book + Jonas. => Jonas's book
  ⟦Anna⟧ Meyer called. + Jonas. => Jonas Meyer called.
  We meet ⟦on Monday.⟧ Anna comes, too. + On Tuesday. => We meet on Tuesday. Anna comes, too.
  foot⟦ball⟧ game + Fall. => foot Fall game
  Invoice from ⟦March⟧.txt + April. => Invoice from April.txt
  Lunch (with ⟦Anna⟧) + Tom. => Lunch (with Tom)
  First. (We saw it. |) + They saw it, too. => First. (We saw it. They saw it, too.)
  He said "I am |" + in the office. => He said "I am in the office."
  He said "I am |" and left. + Here. => He said "I am here" and left.
  See |"Notes" + the page => See the page "Notes"
  We meet |(at noon). + On Tuesday. => We meet on Tuesday (at noon).
  It costs |€20. + About. => It costs about €20.
  The trip |– as planned – works. + To Rome. => The trip to Rome – as planned – works.
  Here it is. |It works. + My link. => Here it is. https://a.example/b It works.
  See you |🙂 + on Friday. => See you on Friday 🙂
  Nous sommes à ⟦Rome⟧ ! + Bologne. => Nous sommes à Bologne !
  Wir haben ein |Problem. + Großes. => Wir haben ein Großes Problem.
  昨日は雨でした。|今日は晴れです。 + とても寒かったです。 => 昨日は雨でした。とても寒かったです。今日は晴れです。
  私は|行きます。 + 東京に。 => 私は東京に行きます。
  我住在⟦北京⟧，他也是。 + 上海。 => 我住在上海，他也是。`,
)
// The same words lose their full stop at the end of a chat message and keep it in front of "See
// you."
dictate(
  'chat',
  `
  Hi all. |See you. + I'm on my way. => Hi all. I'm on my way. See you.
  Hi all. | + I'm on my way. => Hi all. I'm on my way
  I'll be |there at noon. + probably => I'll be probably there at noon.`,
)
// In German any noun is capitalised, so the limit of three words is lifted and five words still
// join "Freunden". The second row stays a sentence of its own because the text before it is
// closed.
dictate(
  'docs',
  `
  Wir fahren mit |Freunden nach Rom. + Anna und zwei guten alten. => Wir fahren mit Anna und zwei guten alten Freunden nach Rom.
  Wir fahren nach Rom. |Anna kommt mit. + Jonas bleibt leider zu Hause. => Wir fahren nach Rom. Jonas bleibt leider zu Hause. Anna kommt mit.`,
  ['de'],
)
// Technical fields get no spaces added on either side, even where two words run together.
dictate('terminal', 'git |main + checkout => git checkoutmain')
