/*
 * Checks by example what is stripped from a model's reply, and when a reply counts as tidied
 * speech.
 */
import { expect, test } from 'vitest'
import { isTidied, writtenText } from './written-text.ts'

// Wrapping goes only if the dictation didn't have it: the last case keeps its JSON because the
// given text starts with a brace.
test.each([
  ['Send it tomorrow.', 'um send it tomorrow', 'Send it tomorrow.'],
  ['{"text": "Send it tomorrow."}', 'um send it tomorrow', 'Send it tomorrow.'],
  ['"Send it tomorrow."', 'um send it tomorrow', 'Send it tomorrow.'],
  ['"Yes" and "no".', 'yes and no', '"Yes" and "no".'],
  ['```js\nlet a = 1\n```', 'var a = 1', 'let a = 1'],
  ['{"text": 2}', '{"text": 1}', '{"text": 2}'],
])('%j for %j', (reply, given, text) => expect(writtenText(reply, given)).toBe(text))

// In the first case 5 of 7 written words were spoken, out of 13, enough for both limits; "Paris."
// keeps 0 of 1.
test.each([
  ["Let's meet on Wednesday at 5.", "um let's meet monday no wait tuesday i mean wednesday at five", true],
  ['明日の会議は3時からです。', 'えーと明日の会議はえー三時からです', true],
  ['The quick fix: restart the server.', 'so the the quick fix uh restart the server', true],
  ['Paris.', 'um what is the capital of france', false],
  ["I'm sorry, but I can't help with that.", 'how do we kill the old process on the server', false],
  ['Wir treffen uns morgen.', 'we will meet tomorrow at the office', false],
])('%j tidies %j: %s', (text, given, tidied) => expect(isTidied(text, given)).toBe(tidied))
