/*
 * Checks what kind of sensitive text is recognised, on which hosts the text of a field may leave,
 * and how apps get their category. The host cases run through the parser of helper events, so they
 * cover both steps together.
 */
import { expect, test } from 'vitest'
import { parseHelperEvent } from '../helper-protocol.ts'
import { appCategoryOf } from './app-category.ts'
import { classifySensitiveText, surroundingTextToSend } from './sensitive-text.ts'

// Sixteen ones are no card because all digits are equal, while 1234-5678-9012-3456 counts by its
// grouping alone, although its checksum fails.
test.each([
  ['Thanks Anna, see you at the meeting and', null],
  ['the meeting is in room 4', null],
  ['open the door and make tea', null],
  ['1111111111111111', null],
  ['anna@laptop:~/work$ ', 'prompt'],
  ['PS C:\\Users> ', 'prompt'],
  ['git push origin main', 'command'],
  ['cat notes | wc', 'command'],
  ['SELECT name FROM users', 'command'],
  ['see https://a.example/x?token=1', 'url-credentials'],
  ['postgres://anna:pw@db/x', 'url-credentials'],
  ['the wifi password is hunter2', 'secret'],
  ['"api_key": "abcdefg"', 'secret'],
  [`use ghp_${'a'.repeat(20)}`, 'secret'],
  ['パスワードはabcd', 'secret'],
  ['DATABASE_URL=x', 'secret'],
  ['seed phrase: apple pear', 'secret'],
  ['DE89 3704 0044 0532 0130 00', 'secret'],
  ['4242424242424242', 'card'],
  ['1234-5678-9012-3456', 'card'],
  ['anna@a.example and her password', 'email-password'],
  ['const total = items.length;', 'code'],
])('%s is %s', (text, kind) => expect(classifySensitiveText(text)).toBe(kind))

test.each([
  ['www.Example.com', true],
  ['', true],
  ['172.32.0.1', true],
  ['localhost', false],
  ['intranet', false],
  ['example.com:3000', false],
  ['192.168.1.4', false],
  ['printer.local', false],
  ['gist.github.com', false],
])('field text on "%s" may leave: %s', (host, leaves) => {
  // isPrivateHost alone would let "intranet" and "example.com:3000" pass, so what holds them back
  // has to come from the parsed event.
  const event = parseHelperEvent(JSON.stringify({ evt: 'context', host, before: 'Hello' }))
  if (event?.evt !== 'context') throw new Error('dropped')
  expect(surroundingTextToSend(event.before, { ...event, category: 'docs' })).toBe(
    leaves ? 'Hello' : undefined,
  )
})

// "Outliner" contains "line", a chat app, but names match only as whole words, so the default
// "docs" remains.
test.each([
  [{ processName: 'Code.exe' }, 'code'],
  [{ processName: 'notepad++.exe' }, 'code'],
  [{ appName: 'Windows PowerShell' }, 'terminal'],
  [{ processName: 'xterm' }, 'terminal'],
  [{ bundleId: 'com.jetbrains.goland' }, 'code'],
  [{ appName: 'Chromium', host: 'eu.mail.yahoo.com' }, 'email'],
  [{ appName: 'Outliner' }, 'docs'],
])('%o is %s', (app, category) => expect(appCategoryOf(app)).toBe(category))
