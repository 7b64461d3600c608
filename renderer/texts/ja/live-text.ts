/*
 * Gives Japanese notices for pauses and gaps in live transcription. `gap` and `endMissing` add
 * that the recording itself is complete, while `gapHere` marks the missing stretch with `{time}`.
 */
import type { liveText as English } from '../en/live-text.ts'

export const liveText: typeof English = {
  paused:
    '文字起こしサービスが混み合っているため、ライブの文字起こしを一時停止しています。録音は続いています。ライブの文字起こしは自動で再開します。',
  resumed: 'ライブの文字起こしが再開しました。',
  gap: '接続がしばらく切れていたため、文字起こしに抜けがあります。録音はすべて残っています。',
  endMissing: '接続が切れたため、会議の最後の{time}は文字起こしされていません。録音はすべて残っています。',
  gapHere: '接続が切れたため、この間の文字起こしがありません（{time}）',
}
