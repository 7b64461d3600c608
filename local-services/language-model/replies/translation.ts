/*
 * Answers two kinds of translation prompts by marking each item's text with the language that the
 * prompt names, so "Hello" may come back as "(Japanese) Hello". Both forms read only what follows
 * the last ITEMS line, one as numbered lines and the other as JSON.
 */
import type { ReplyForm } from '../reply-forms.ts'

/** Rules can't translate. Tests get the words back, marked with the language that was asked for. */
function untranslated(prompt: string, text: string): string {
  return `(${/ (?:below|lines) into (.+)\.$/m.exec(prompt)?.[1]}) ${text}`
}

const itemsOf = (prompt: string) => prompt.slice(prompt.lastIndexOf('\nITEMS\n') + '\nITEMS\n'.length)

export const liveTranslation: ReplyForm = {
  name: 'live-translation',
  needsModel: true,
  asks: ({ user }) => user.includes('\nTranslate every numbered item below into '),
  // Keeps each "[3] " in front of its text; lines without such a number pass through unchanged.
  reply: ({ user }) =>
    itemsOf(user).replace(/^(\[\d+\]) (.*)$/gm, (_, number, text) => `${number} ${untranslated(user, text)}`),
}

export const itemTranslation: ReplyForm = {
  name: 'item-translation',
  needsModel: true,
  asks: ({ user }) => user.startsWith('Translate these meeting note lines into '),
  reply: ({ user }) => {
    const items = JSON.parse(itemsOf(user)) as Array<{ id: string; text: string }>
    return JSON.stringify({ items: items.map(({ id, text }) => ({ id, text: untranslated(user, text) })) })
  },
}
