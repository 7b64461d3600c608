import type { ReplyForm } from '../reply-forms.ts'

/** This stand-in knows no languages, and says so in every line. */
function untranslated(prompt: string, text: string): string {
  return `(no ${/ (?:below|lines) into (.+)\.$/m.exec(prompt)?.[1]} without a real model) ${text}`
}

const itemsOf = (prompt: string) => prompt.slice(prompt.lastIndexOf('\nITEMS\n') + '\nITEMS\n'.length)

export const liveTranslation: ReplyForm = {
  name: 'live-translation',
  asks: ({ user }) => user.includes('\nTranslate every numbered item below into '),
  reply: ({ user }) =>
    itemsOf(user).replace(/^(\[\d+\]) (.*)$/gm, (_, number, text) => `${number} ${untranslated(user, text)}`),
}

export const itemTranslation: ReplyForm = {
  name: 'item-translation',
  asks: ({ user }) => user.startsWith('Translate these meeting note lines into '),
  reply: ({ user }) => {
    const items = JSON.parse(itemsOf(user)) as Array<{ id: string; text: string }>
    return JSON.stringify({ items: items.map(({ id, text }) => ({ id, text: untranslated(user, text) })) })
  },
}
