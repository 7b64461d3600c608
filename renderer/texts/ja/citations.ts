/*
 * Labels transcript citations in Japanese; with `{n}` as 12, `line` reads "文字起こし 12行目".
 */
import type { citations as English } from '../en/citations.ts'

export const citations: typeof English = {
  line: '文字起こし {n}行目',
  goToLine: '文字起こしの{n}行目へ移動',
}
