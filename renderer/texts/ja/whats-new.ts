/*
 * Gives the Japanese wording for the notes on an update.
 */
import type { whatsNew as English } from '../en/whats-new.ts'

export const whatsNew: typeof English = {
  title: 'アップデートの内容',
  subtitle: 'バージョン',
  added: '新機能',
  improved: '改善',
  gotIt: 'OK',
}
