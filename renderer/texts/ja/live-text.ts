import type { liveText as English } from '../en/live-text.ts'

export const liveText: typeof English = {
  paused:
    '文字起こしサービスが混み合っているため、ライブの文字起こしを一時停止しています。録音は続いており、会議を終了すると全体の文字起こしが作成されます。ライブの文字起こしは自動で再開します。',
  resumed: 'ライブの文字起こしが再開しました。',
  gap: '接続がしばらく切れていたため、ライブの文字起こしに抜けがあるかもしれません。録音は続いており、会議後の文字起こしで抜けた部分も補われます。',
  gapHere: '接続が切れたため、この間の文字起こしがありません（{time}）',
}
