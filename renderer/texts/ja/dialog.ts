/*
 * Gives the Japanese label for closing a dialog.
 */
import type { dialog as English } from '../en/dialog.ts'

export const dialog: typeof English = {
  closeLabel: 'ダイアログを閉じる',
}
