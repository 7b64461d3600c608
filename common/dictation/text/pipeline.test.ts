/*
 * Pins down the dictation text rules, mostly as tables of given and expected text, with a few
 * direct assertions for functions that take more than a text. One shared context feeds the tables
 * that run the whole cleanup, and variants of it override a single field, such as category,
 * languages or the text before the caret, to show what that field changes. Other tables call one
 * step alone, so a failure there points at the step and not at the order of the pipeline. Rows
 * that must stay unchanged matter as much as those that change.
 */
import { describe, expect, test } from 'vitest'
import { capitalizeSentences, collapseRepeatedWords } from './capitals.ts'
import { applyRestarts, applySpokenCorrections } from './corrections.ts'
import { normalizeDashes } from './dashes.ts'
import { continuesOwnPaste, insertSeparator, sanitizeForInsert } from './insertion-point.ts'
import { japaneseSpacing } from './japanese.ts'
import { applyLatinNames } from './latin-names.ts'
import { buildCleanRequest, finishModelAnswer, needsLlmCleanup } from './model-cleanup.ts'
import { type CleanupContext, cleanForInsert, verbatimCleanup } from './pipeline.ts'
import { normalizeRomaji, romanizeKana } from './romaji.ts'
import { countSentences } from './sentences.ts'

/**
 * The terms take different routes: Kubernetes has a heard variant, Tanaka a reading, Sato nothing
 * but its sound. Zero checks that a variant of one digit doesn't hit inside a number such as
 * 1,000. The snippet has a line break and a small letter after it, so later steps that touch
 * inserted text would show.
 */
const docs: CleanupContext = {
  category: 'docs',
  latinNames: true,
  languages: ['en'],
  dictionary: [
    { to: 'Kubernetes', from: ['cooper netties'] },
    { to: 'Tanaka', from: [], reading: ['田中'] },
    { to: 'Sato', from: [] },
    { to: 'Zero', from: ['0'] },
  ],
  snippets: [{ trigger: 'my address', text: '1 Main St\nspringfield' }],
}

/** Lines of "given => expected"; a line without an arrow must stay as it is. */
function cases(name: string, rule: (text: string) => string, table: string) {
  // "um uh =>" gives an empty second side, which means that nothing may be left; only a row
  // without an arrow falls back to the given text. Both sides are trimmed, so a table can't
  // express outer blanks. "⏎" is replaced after the split, or it would start a new row.
  const rows = table
    .trim()
    .split('\n')
    .map(line => line.split('=>').map(side => side.trim().replaceAll('⏎', '\n')))
  describe(name, () => {
    for (const [given = '', expected = given] of rows) test(given, () => expect(rule(given)).toBe(expected))
  })
}

// Spoken alone, "My address." returns the snippet as it is. Within a sentence the snippet is held
// by a placeholder, so "springfield" keeps its small letter while the sentence gets a capital.
// Texts that may be unfinished, such as "We should meet on", get no final mark.
cases(
  'in a document',
  text => cleanForInsert(text, docs),
  `
  um uh =>
  She was taken to the ER last night. Er, HM Customs called.  => She was taken to the ER last night. HM Customs called.
  We should go. Um. Tomorrow works. Hmm... Fine? Uh.  => We should go. Tomorrow works. Fine?
  Uh - I think so. => I think so.
  Uh-huh. Mm-hmm, okay. Uh, yes. => Uh-huh. Mm-hmm, okay. Yes.
  My address. => 1 Main St⏎springfield
  please send my address => Please send 1 Main St⏎springfield
  um send it to Tom scratch that to Mary => Send it to Mary.
  deploy it to cooper netties => Deploy it to Kubernetes.
  deploy it to cooper netties scratch that staging => Deploy it to staging.
  please write to Anna.B@Example.com => Please write to Anna.B@Example.com
  anna@example.com.
  you can find it at https://a.example/x_Y, okay => You can find it at https://a.example/x_Y, okay.
  are you free tomorrow => Are you free tomorrow?
  Is it ready. => Is it ready?
  Do you have a minute
  Where are you from => Where are you from?
  Are you coming with
  The meeting went well
  We should meet on
  Meet me at 5 p.m.
  I don't. really => I don't. Really
  明日は雨です => 明日は雨です。
  了解！！ 東京 大阪 => 了解！！東京 大阪
  明日は
  えーと、明日は雨。って言ってた => 明日は雨って言ってた。
  連絡は a@b.example, お願いします. => 連絡はa@b.example、お願いします。
  I think. That we should leave early. => I think that we should leave early.
  I wonder. If it will rain tomorrow. => I wonder if it will rain tomorrow.
  I think. No.
  Are you free. I have a question. => Are you free? I have a question.
  May you live in interesting times.
  Seat A - 17 - B is free.
  Dear Ms Tanaka,
  Open the .env file, i.e. the settings. => Open the .env file, i.e. the settings.
  Is it ready, um? => Is it ready?
  Um, .env files are, uh, .gitignored. => .env files are .gitignored.
  May I ask something. => May I ask something?
  The plan - a good one - works. => The plan, a good one, works.
  We heard Um Kulthum, and um Ah Chong came. => We heard Um Kulthum, and Ah Chong came.
  So, Um, we agree. => So we agree.
  Dear Jonas, um, uh, thank you for the report. => Dear Jonas, thank you for the report.
  Dear Jonas, um, => Dear Jonas,
  Hi, um, are you free? => Hi, are you free?
  Good morning everyone, um. => Good morning everyone.
  Hi my name is, um, Ben. => Hi my name is Ben.
  Anna Meyer, um, is here today. => Anna Meyer is here today.
  Hello , are you free ? => Hello, are you free?`,
)

/**
 * Sentences that English rules would damage: "um" is a German and a Portuguese word, "er" a German
 * one, "an an" is no slip here, and French has a blank before its question mark. The rows have no
 * arrow, so they must come out unchanged.
 */
const other = `
  Ich komme um acht Uhr.
  Es kostet ca. zehn Euro.
  Ich glaube, er hat den Vertrag unterschrieben.
  Die Monats- und die Wochennamen. Ah, er ruft an an jenem Tag.
  Jag bor i Sverige.
  Москва — столица России.
  Bonjour, tu es libre ?
  Veja um exemplo.`
// The full-width comma and exclamation mark first become ASCII and are then restored. Because "zh"
// is among the languages, the comma after 好 becomes "，" and not the Japanese "、". The comma in
// 1,000 follows a digit and stays.
cases(
  'in Chinese',
  text => cleanForInsert(text, { ...docs, languages: ['zh'] }),
  '你好，世界！价格是1,000元。',
)
// English recognised beside German must not switch on the rules that harm the German rows.
cases('in another language', text => cleanForInsert(text, { ...docs, languages: ['de', 'en'] }), other)
// With no language known, clear fillers such as "uhm" and "hmm" still go and a spoken correction
// still works, but the foreign rows must survive. The dash in the English row becomes a comma
// while the Russian one stays.
cases(
  'in a language that nobody knows',
  text => cleanForInsert(text, { ...docs, languages: undefined }),
  `${other}
  Uhm, we, hmm, agree. Send it to Tom, scratch that, to Mary. => We agree. Send it to Mary.
  The plan — the new one — works. => The plan, the new one, works.`,
)
// Verbatim cleanup doesn't share the path of the tables above, so the foreign rows are run through
// it separately.
cases('verbatim, in another language', text => verbatimCleanup(text, { ...docs, languages: ['de'] }), other)

// The same complete sentence stays without a period in the document table; the category alone
// makes the difference. An open end such as "on" gets none here either.
cases(
  'in an e-mail',
  text => cleanForInsert(text, { ...docs, category: 'email' }),
  `
  The meeting went well => The meeting went well.
  We should meet on`,
)
cases(
  'in a chat',
  text => cleanForInsert(text, { ...docs, category: 'chat' }),
  "I'm on my way. => I'm on my way",
)
// "--" is an option marker and no dash, and the first letter stays small. The blanks before ".env"
// and the last "." separate arguments, so closing them up would change the command.
cases(
  'in code',
  text => cleanForInsert(text, { ...docs, category: 'code' }),
  `
  run a -- b. => run a -- b
  cat .env ; git add .`,
)
// The field text has no sentence end, so the insertion continues it and "It" loses its capital.
// "Will" keeps its own, as it is a name here.
cases(
  'inside a sentence',
  text => cleanForInsert(text, { ...docs, before: 'I think' }),
  `
  It works => it works.
  Will is out today. => Will is out today.`,
)
// The field text ends in U+00A0, which has to count like a typed blank after "and", so "We" still
// continues the sentence.
cases(
  'behind the no-break space that a web page makes of a typed one',
  text => cleanForInsert(text, { ...docs, before: 'I spoke to Anna and\u00a0' }),
  'We will call => we will call.',
)
// "scratch that" stays because verbatim text carries out no corrections, while the dictionary
// still applies. "Um, so" began with a capital, which passes to "So" once the filler and its comma
// are gone.
cases(
  'verbatim',
  text => verbatimCleanup(text, docs),
  `
  um I think , scratch that => I think, scratch that
  Um, so cooper netties => So Kubernetes`,
)

// Runs the two steps in the order that the local cleanup uses for English. How much is taken back
// depends on the words that follow: "Tuesday" replaces just "Monday", "call Ken" replaces from the
// earlier "Call", and "it's cancelled" replaces the whole sentence.
cases(
  'corrections',
  text => applyRestarts(applySpokenCorrections(text)),
  `
  Let's meet on Monday, no wait, Tuesday => Let's meet on Tuesday
  The total is 50 dollars, scratch that, 60 dollars. => The total is 60 dollars.
  I'll be there at five. Never mind. =>
  Thanks for the update scratch that start over hi everyone => Hi everyone
  Please delete that.
  Can you cancel that order
  Invite Ken strike that invite Lena => Invite Lena
  We should go to the- to the park => We should go to the park
  Can you send the— send the file => Can you send the file
  He went to the sto- went to the shop => He went to the shop
  Send the quarterly report to finance and– the quarterly report today => Send the quarterly report today
  Send it to Tom. Forget that. Send it to Mary. => Send it to Mary.
  Go to the park, no wait, the beach => Go to the beach
  Book it for Ken, cancel that, for Lena => Book it for Lena
  Send it to Tom. Scratch that. Send it to Mary. => Send it to Mary.
  the report is due Friday scratch that Monday => the report is due Monday
  The total is 50, no wait, 60 dollars. => The total is 60 dollars.
  The meeting is at five, scratch that, it's cancelled. => It's cancelled.
  I'd like tea. No, scratch that, I'd like coffee. => I'd like coffee.
  Call the boss scratch that call Ken => Call Ken
  I saw the do- the cat => I saw the cat`,
)

// The counterpart of the table above: the same phrases used literally, quoted or negated, and
// hyphens that hang on purpose, as in "pre- and post-". A trigger widened for the other table must
// still leave these rows alone.
cases(
  'no corrections',
  text => applyRestarts(applySpokenCorrections(text)),
  `
  The workers began a strike that lasted three weeks.
  The long strike that the unions began is over.
  They went on strike that week.
  We built it from scratch that year.
  We have to strike that balance. Scratch that itch.
  Did the cat scratch that?
  He said "scratch that" and left.
  That file matters, so don't delete that.
  The old logo is still there. Delete that.
  If the meeting clashes, cancel that, and tell me.
  Thank you for the party. I will never forget it.
  The meeting is at five. Don't forget that.
  The train was late. Never mind, we got there in time.
  The build failed. Never mind, start again tomorrow.
  Never mind, I found it.
  Forget it.
  There's no wait.
  No, wait, I'm coming.
  I finished it. No, wait, I didn't.
  I love the house— but the garden is small.
  I talked to the manager— the manager agreed.
  our short- and medium- and long-term goals
  the pre- and post- receive hooks
  a five- to ten-minute walk`,
)

// Numbering starts again at 1 after "thanks", since that line ends the first list. A range with
// negative numbers gets "to", because a hyphen would run into the minus signs. Hyphens inside
// words stay.
cases(
  'dashes',
  text => normalizeDashes(text, docs),
  `
  - milk⏎- eggs⏎thanks⏎- bread => 1. milk⏎2. eggs⏎thanks⏎1. bread
  Open Monday — Friday, 9am – 5pm => Open Monday-Friday, 9am-5pm
  -5 – -10 => -5 to -10
  $5—$10 => $5-$10
  3日 – 5日 => 3日-5日
  three things - time, money => three things, time, money
  chapters A—C => chapters A-C
  the plan—the whole plan— => the plan, the whole plan
  会議 — 資料 => 会議、資料
  資料 – PDFです => 資料PDFです
  a well-known e-mail`,
)

// "tmux" is passed as a term and keeps its small letter even after a period, and "p.m." starts no
// new sentence. Repeats collapse when spelled alike, so "the the" shrinks but "Very very" and "the
// The" stay.
cases(
  'capitals',
  text => collapseRepeatedWords(capitalizeSentences(text, ['tmux'], true)),
  `
  hello there. how are you => Hello there. How are you
  see you at 5 p.m. tomorrow... maybe => See you at 5 p.m. tomorrow... maybe
  npm failed. tmux too
  i i think i'm on the the wi-fi => I think I'm on the wi-fi
  Very very good, the The`,
)

// One Latin word such as PDF is closed up with its neighbours, but the two words "great idea"
// leave their sentence as it is, period included.
cases(
  'Japanese spacing',
  japaneseSpacing,
  `
  今日は 会議が あります. => 今日は会議があります。
  資料は PDF で送ります, よろしく. => 資料はPDFで送ります、よろしく。
  これは great idea だと思う.
  東京タワー, 大阪城. => 東京タワー、大阪城。
  すごい!! 本当に!? => すごい！！本当に！？`,
)

// Also holds the refusals: an everyday word, a sentence without English around the name, and Latin
// letters directly behind it.
cases(
  'Latin names',
  text => applyLatinNames(text, docs.dictionary),
  `
  I talked to 田中 さん about it => I talked to Tanaka-san about it
  Please ask さとうさん in 大阪 about it => Please ask Sato-san in Osaka about it
  Thanks, ありがとう for the help
  田中さんに連絡します
  Please call 田中san tomorrow`,
)

// The result is a spelling for comparison, not for display: long vowels are shortened, so きょうこ
// matches a "Kyoko" in the dictionary. The fallback "?" turns a failed conversion into a failing
// row.
cases(
  'romaji',
  kana => normalizeRomaji(romanizeKana(kana) ?? '?'),
  `
  まっちゃ => maccha
  きょうこ => kyoko
  ティファニー => tifani
  ウィシェ => wishe`,
)

// The spoken text has "Will" and "Monday" in capitals, and the answer gets them back from there.
// "monday.pdf" keeps its small letter, because addresses are protected during the polishing.
cases(
  "the model's answer",
  text => finishModelAnswer(text, "Will said let's meet on Monday", docs),
  `
  了解です. 明日送ります. => 了解です。明日送ります。
  資料はPDFです. OK.
  will said monday, see a.example/monday.pdf => Will said Monday, see a.example/monday.pdf
  Use cooper netties. => Use Kubernetes.
  Use it. Can you come. => Use it. Can you come?`,
)

// The rows are short, so the word count doesn't decide. Those expected to be true have different
// reasons: an open question, a hedge, two list words, a place that can't be resolved, and a second
// sentence.
test.each([
  ['Send it to Mary.', false],
  ['Are you free tomorrow?', false],
  ['We use スラック every day', false],
  ['Do you have a minute', true],
  ['Basically fine', true],
  ['First this, second that', true],
  ['Meet me in 大分 today', true],
  ['Hi. See you', true],
])('"%s" goes to the model: %s', (text, expected) => expect(needsLlmCleanup(text, docs)).toBe(expected))

test('the model is sent only the field text that may leave', () => {
  const context = { ...docs, before: 'pin 1234', ownPaste: true }
  // The context's own `before` must not slip into the request when no text to send is given, even
  // after an own paste.
  expect(buildCleanRequest('hi', context, [])).not.toHaveProperty('before')
  expect(buildCleanRequest('hi', context, [], '了解です ').before).toBe('了解です。')
})

test('sentences are counted', () => {
  // The dots in "Wait... what" end a sentence, those of a closing "p.m." add none, and the
  // Japanese text counts as one.
  expect(['Hi. How are you?', 'Wait... what', 'Meet at 5 p.m.', '晴れ。雨。'].map(countSentences)).toEqual([
    2, 2, 1, 1,
  ])
})

// A row holds the text before the caret, the new text, whether the former is our own paste, and
// the separator. An own paste gets its missing period made up, with a blank in English and without
// one in Japanese.
test.each([
  ['update,', 'see', false, ' '],
  ['दुनिया', 'see', false, ' '],
  ['Sounds good', 'See', true, '. '],
  ['了解です', '明日', true, '。'],
  ['です', 'ok', false, ''],
  ['(', 'ok', false, ''],
  ['done ', 'ok', false, ''],
])('between "%s" and "%s"', (before, text, own, expected) => {
  expect(insertSeparator(text, before, 'chat', own)).toBe(expected)
})

test('an own paste is recognised, also by its tail in a cut field', () => {
  // This is 499 characters long, so the last 300 stand for a field that shows just the end of the
  // paste.
  const long = 'word '.repeat(100).trim()
  expect(continuesOwnPaste('Hi. Sounds good ', 'Sounds good', true)).toBe(true)
  // The ending is equal but begins inside a word, so it isn't our paste.
  expect(continuesOwnPaste('Resounds good', 'sounds good', true)).toBe(false)
  expect(continuesOwnPaste(long.slice(-300), long, true)).toBe(true)
})

test('no control character reaches an application, and no line break a terminal', () => {
  // The escape character goes, while its printable rest "[2J" stays as plain text. Tab and line
  // break are kept in a document.
  expect(sanitizeForInsert('a\r\nb\u001b[2J\t', 'docs')).toBe('a\nb[2J\t')
  // A line break would run the command in a terminal, so the whole run of breaks becomes one
  // blank.
  expect(sanitizeForInsert('a\r\n\nb', 'terminal')).toBe('a b')
})
