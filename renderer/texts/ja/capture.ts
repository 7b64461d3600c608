/*
 * Gives the Japanese wording for trouble during a recording: video, microphone, system audio,
 * permissions and saving. The `reason…` strings are fragments ending in "ため" (because), shaped to
 * sit inside the brackets of `videoStopped`. The duration patterns fit its `{duration}`: 125
 * seconds, split into 2 and 5, reads "2分5秒".
 */
import type { capture as English } from '../en/capture.ts'

/**
 * Keys ending in `_notMac` leave out the System Settings path, which exists only on macOS. The
 * macOS permission texts also ask the user to quit and reopen the app, since they say the setting
 * takes effect after that. Other messages describe automatic behaviour, such as recording resuming
 * when a microphone is plugged in (`micDisconnected`) or a meeting being restored at the next
 * launch (`stopFailed`); they must change if that behaviour does.
 */
export const capture: typeof English = {
  videoStopped:
    '画面録画は{duration}で止まりました（{reason}）。この会議の残りは音声だけを録音しています。画面も必要な場合は、会議を終了して新しい録音を始めてください。',
  reasonRecorderStopped: '録画が予期せず停止したため',
  reasonSourceEnded: '画面またはカメラの映像が途切れたため',
  reasonShareEnded: '画面共有が終了したため',
  reasonRecorderError: '録画中にエラーが発生したため',
  durSeconds: '{s}秒',
  durMinutes: '{m}分{s}秒',
  videoShort:
    '{meeting}の会議のうち、画面録画を記録できたのは{video}だけでした。音声と文字起こしはすべて残っています。',
  micUnavailable:
    'マイクを使えなかったため、この会議ではシステム音声だけを録音しています。会議を終了し、「システム標準」ではなく特定のマイクを選んでください。',
  micSilent:
    '{device}からの音がTavrineに届いていません。会議を終了して特定のマイクを選ぶか、他のアプリがマイクを使用していないか確認してください。',
  selectedMic: '選択したマイク',
  micChanged: 'マイクが切り替わったため、再接続しました。',
  micDisconnected:
    'マイクの接続が切れました。システム音声の録音は続いています。マイクをつなぐと、録音が自動で再開します。',
  outputChanged: '音声の出力先が変わりました。システム音声に再接続しています。',
  nothingRecorded:
    '何も録音されていません。マイクの音もシステム音声もTavrineに届いていません。どちらかが戻りしだい、録音を再開します。',
  systemAudioStopped:
    'システム音声の録音が止まりました。マイクの録音は続いています。自動で再開しない場合は、会議を始め直してください。',
  systemAudioUnavailable:
    'システム音声を録音できないため、この会議ではマイクだけを録音しています。通話相手の声は録音に残りません。会議を一度終了して、もう一度始めてください。',
  systemAudioUnavailableToast: 'システム音声を録音できません。マイクだけを録音しています。',
  screenPermission:
    '画面を録画するには、画面収録の許可が必要です。「システム設定 → プライバシーとセキュリティ → 画面収録」でTavrineをオンにしてください（すでに一覧にある場合は、一度削除して追加し直します）。そのあとTavrineを終了して開き直すと、設定が反映されます。',
  screenPermission_notMac: 'このパソコンでは、Tavrineによる画面の録画が許可されていません。',
  screenBlack: `画面録画が真っ黒になっています。macOSがこのTavrineに画面収録を許可していません。「システム設定 → プライバシーとセキュリティ → 画面収録」でTavrineを一度オフにしてから、オンに戻してください（必要なら、削除して追加し直します）。そのあとTavrineを終了して開き直すと、設定が反映されます。それでも直らない場合は、ダウンロードページ（{downloadPage}）から最新版を入手してください。`,
  screenBlack_notMac: '画面録画が真っ黒になっています。別の画面やウィンドウを選んで録画してください。',
  cameraUnavailable: 'カメラを使えません',
  autoSaveFailed: '自動保存できませんでした。保存先を選んでください。',
  notSaved: '会議は保存されませんでした。次にアプリを開いたときに復元されます。',
  savedLater: '前の会議をまだ保存できていません。Tavrineを開いたままにしておくと、自動で保存し直します。',
  savedAfterAll: '会議を保存しました。',
  diskFull:
    'ディスクがいっぱいか、書き込めません。録音は続いていますが、保存できるように空き容量を増やしてください。',
  stopFailed:
    'この会議を正しく終了できませんでした。録音は残っており、次にアプリを開いたときに復元されます。',
  closeRefused: '会議を録音しています。「終了」を押してから、ウィンドウを閉じてください。',
  sttConnectFailed: '文字起こしサービスに接続できませんでした。',
  liveMeetingTitle: '進行中の会議',
}
