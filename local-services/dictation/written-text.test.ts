import { expect, test } from 'vitest'
import { writtenText } from './written-text.ts'

test.each([
  ['Send it tomorrow.', 'um send it tomorrow', 'Send it tomorrow.'],
  ['{"text": "Send it tomorrow."}', 'um send it tomorrow', 'Send it tomorrow.'],
  ['"Send it tomorrow."', 'um send it tomorrow', 'Send it tomorrow.'],
  ['"Yes" and "no".', 'yes and no', '"Yes" and "no".'],
  ['```js\nlet a = 1\n```', 'var a = 1', 'let a = 1'],
  ['{"text": 2}', '{"text": 1}', '{"text": 2}'],
])('%j for %j', (reply, given, text) => expect(writtenText(reply, given)).toBe(text))
