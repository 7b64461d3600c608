/*
 * Asks in Japanese before deleting a meeting, quoting `{title}` so the user can recognize it.
 */
import type { listItem as English } from '../en/list-item.ts'

export const listItem: typeof English = {
  deleteTitle: 'この会議を削除しますか？',
  deleteBody: '本当に「{title}」を削除しますか？この操作は取り消せません。',
}
