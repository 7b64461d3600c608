/*
 * Explains in Japanese that meetings with unnamed speakers are linked to nobody in Obsidian until
 * names are set.
 */
import type { needsSpeakers as English } from '../en/needs-speakers.ts'

export const needsSpeakers: typeof English = {
  title: '話者名が未設定の会議',
  desc: '話者に名前がないため、これらの会議はObsidianでまだ誰にも紐付けられていません。会議を開いて話者名を設定すると、自動で同期されます。',
  allSet: 'すべて設定済みです',
  allSetDesc: '同期した会議には、すべて話者名が付いています。',
  renameSpeakers: '話者名を設定 →',
}
