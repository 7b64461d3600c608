/*
 * Names the four navigation areas in Japanese: home, meetings, contacts and chat.
 */
import type { nav as English } from '../en/nav.ts'

export const nav: typeof English = {
  home: 'ホーム',
  meetings: '会議',
  contacts: '連絡先',
  chat: 'チャット',
}
