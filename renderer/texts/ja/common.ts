/*
 * Gives short Japanese labels for general use; the nested `edit` group has to keep the English
 * shape.
 */
import type { common as English } from '../en/common.ts'

export const common: typeof English = {
  edit: { cut: '切り取り', copy: 'コピー', paste: '貼り付け' },
  loading: '読み込み中…',
  add: '追加',
  cancel: 'キャンセル',
  close: '閉じる',
  delete: '削除',
  back: '戻る',
  settings: '設定',
  tagline: '会議のことは、もう忘れない。',
}
