/*
 * Holds the Japanese wording of the main process's texts as nested groups of plain strings, with
 * no logic of its own. lookupMainText reads it when the language is 'ja', falls back to the
 * English table for a key it doesn't find, and passes the result to interpolate with the caller's
 * parameters. The strings have a second use: isMainText builds one pattern from both tables to
 * tell messages meant for the user from diagnostics. Rewording a text therefore also changes which
 * messages are recognised.
 */
import type { MainTextsEn } from './en.ts'

/**
 * The type demands the same groups and keys as the English table, so a key added or removed there
 * has to change here too. It can't check what stands inside a string: placeholders such as {file},
 * {folder}, {detail} and {status} must keep the names that callers pass. isMainText turns each
 * placeholder into a wildcard, so '{folder}にアクセスできません。…' is recognised with any folder filled in.
 * For the same reason no text may consist of a placeholder alone, since its pattern would match
 * every message. Values are strings or further groups, because patternsOf descends into whatever
 * isn't a string.
 */
export const MainTextsJa: typeof MainTextsEn = {
  toast: {
    signIn: 'サインイン',
    googleSignInFailed: 'Googleでのサインインが完了しませんでした。',
    speakers: '話者',
    speakerLabelingFailed:
      '話者の識別が完了しませんでした。文字起こしは録音中のラベルのまま保存されています。',
  },
  dialog: {
    missing:
      'ファイル選択画面を開けませんでした。zenityまたはkdialogをインストールして、もう一度お試しください。',
    exportDebugLog: 'デバッグログを書き出す',
    chooseSaveLocation: '会議の保存先を選択',
    saveMeetingTo: '会議の保存先…',
    downloadRecording: '録音をダウンロード',
    saveMinutes: '議事録を保存',
    anyWindow: '次の画面でウィンドウを選択',
    exportMemory: 'メモリーを書き出す',
    saveRecoveryCode: 'リカバリーコードを保存',
    chooseObsidianVault: 'Obsidianの保管庫フォルダを選択',
  },
  // Only macOS shows this menu, so it uses that system's own words.
  tray: {
    dictation: '音声入力',
    open: 'Tavrineを開く',
    history: '音声入力の履歴',
    quit: 'Tavrineを終了',
  },
  errors: {
    meetingNotFound: '会議が見つかりません。',
    externalShareOff:
      '公開の共有リンクは、会社の設定でオフになっています。管理者が管理ホームの「設定」でオンにできます。',
    invalidRequest: 'リクエストが正しくありません。',
    meetingIdRequired: '会議IDが必要です。',
    recordingNotFound: '録音ファイルが見つかりません。',
    signInForTranscription: '文字起こしを利用できません。サインインすると利用できるようになります。',
    speechKeyRefused:
      '文字起こしサービスがキーを受け付けませんでした。設定の「自分のAPIキー」を確認してください。',
    speechNoCredit: '文字起こしサービスのアカウントに残高がありません。',
    memoryNotOpened:
      'メモリーを開けませんでした。ファイルが壊れている可能性があります。ファイルには変更を加えていません: {file}',
    diskAway: '{folder}にアクセスできません。ディスクを接続して、もう一度お試しください。',
    filesLeftBehind:
      '会議は削除しました。まだ削除できないファイルがあるため、次回の起動時にもう一度削除します: {folder}',
    otherFilesKept: '会議は削除しました。フォルダーにあるほかのファイルは残してあります: {folder}',
    notSignedIn: 'サインインしていません。',
    signInEnded: 'サインインの有効期限が切れました。もう一度サインインしてください。',
    notesNotEnough: 'この会議の内容が少ないため、ノートを作成できませんでした。',
    notesNone: 'この会議にはノートがありません。',
    notesNothingToTranslate: '翻訳するノートがありません。',
    translationUnusable: '翻訳結果をこの文字起こしに反映できませんでした。',
    translationEmpty: '翻訳結果が空でした。',
  },
  auth: {
    accountsUnavailable:
      '現在、サインインを利用できません。しばらくしてからもう一度お試しいただくか、サポートにお問い合わせください。',
    passwordTooShort: 'パスワードは6文字以上にしてください。',
    accountCreatedConfirm:
      'アカウントを作成しました。確認メールの手続きを済ませてから、サインインしてください。',
    googleCouldNotStart: 'Googleでのサインインを開始できませんでした。',
    appleCouldNotStart: 'Appleでのサインインを開始できませんでした。',
    signInIncomplete: 'サインインが完了しませんでした。',
    signInFailedRetry: 'サインインできませんでした。もう一度お試しください。',
    clockWrong:
      '安全に接続できませんでした。このパソコンの日付と時刻を確認してから、もう一度お試しください。',
  },
  e2ee: {
    locked: '暗号化がロックされています。続けるには、サインインするかロックを解除してください。',
    accountKeyMismatch: 'このアカウントの鍵が一致しませんでした。何も変更されていません。',
    unreachableNothingChanged:
      'Tavrineに接続できませんでした。何も変更されていません。しばらくしてからもう一度お試しください。',
    recoveryCodeOtherKey: 'これは別の鍵のリカバリーコードです。何も変更されていません。',
    noKeys: 'このアカウントの暗号鍵が見つかりませんでした。',
    noRecoveryCode: 'このアカウントにはリカバリーコードがありません。',
    passwordWithCode: 'リカバリーコードと一緒に、パスワードも入力してください。',
    wrongRecoveryCode: 'リカバリーコードが正しくありません。',
    localKeyMismatch: 'このパソコンの鍵が、このアカウントと一致しません。何も変更されていません。',
    recoveryChangedElsewhere: 'リカバリーコードが他のデバイスで変更されました。',
    unlockWithCodeFirst: '先に、リカバリーコードでこのアカウントのロックを解除してください。',
    wrongCurrentPassword: '現在のパスワードが正しくありません。',
    rewrapFailed:
      'パスワードは変更されましたが、鍵の再暗号化に失敗しました（{detail}）。もう一度サインインし、ロックを解除できない場合はリカバリーコードを使ってください。',
    passwordUnconfirmed:
      '接続が切れたため、パスワードが変更されたか確認できませんでした。新しいパスワードが使えない場合は、以前のパスワードがまだ有効です。',
    recoveryCodeUnconfirmed:
      '接続が切れたため、新しいリカバリーコードが保存されたか確認できませんでした。以前のコードは使えなくなっている可能性があります。接続が戻ったら、もう一度コードを作成してください。',
    unlockFirst: '先に会議のロックを解除してください。',
    unreachable: 'Tavrineに接続できませんでした。しばらくしてからもう一度お試しください。',
    alreadyOn: 'ゼロアクセス暗号化はすでにオンです。',
  },
  shareImport: {
    notFound: '共有された会議が見つかりませんでした。共有が解除された可能性があります。',
    expired: 'この共有リンクは有効期限が切れています。',
    loadFailed: '共有された会議を読み込めませんでした（HTTP {status}）。',
    passwordProtected: 'この共有はパスワードで保護されています。ブラウザで開いてください。',
    missingKey: 'この共有リンクには鍵が含まれていません。リンク全体（末尾が「#k=…」）をコピーしてください。',
    keyMismatch: 'この共有リンクの鍵が一致しません。リンク全体を変更せずにコピーしてください。',
    malformed: '共有された会議のデータに問題があり、読み込めません。',
    notAShareLink: 'Tavrineの共有リンクではないようです。',
  },
  importDialog: {
    title: '会議をインポート',
    mediaFilter: '音声と動画',
    allFilter: 'すべてのファイル',
    unreadable: '選択したファイルを読み込めませんでした。',
    failed: 'このファイルをインポートできませんでした。ファイルを確認して、もう一度お試しください。',
    noSpeech: '# 会議要約\n\nこの録音から発話を検出できませんでした。',
    summaryFailed: '# 会議要約\n\n要約を作成できませんでした。録音と文字起こしは利用できます。',
  },
  importTranscribe: {
    notConfigured: 'インポートした録音の文字起こしが設定されていません。',
    noAudio: 'このファイルに音声が見つかりませんでした。',
    failed: 'インポートした録音の文字起こしに失敗しました。',
    timedOut: 'インポートした録音の文字起こしがタイムアウトしました。',
    untitled: 'インポートした会議',
  },
  trash: {
    signInToRestore: '会議を復元するにはサインインしてください。',
    notInTrash: 'この会議はすでにゴミ箱にありません。',
    restoreUnavailable: '現在、復元を利用できません。',
  },
  ultra: {
    needsOnline: 'ウルトラ話者分離には、オンラインサービスへの接続が必要です。',
    noAudio: '処理する音声がありません。',
    noResult: '文字起こしから使える結果が得られませんでした。',
  },
  answers: {
    cut: '回答が長さの上限に達したため、ここで終わっています。',
  },
  summary: {
    noTranscript: '# 会議要約\n\n要約できる文字起こしがありません。',
  },
  recovery: {
    prefix: '［復元］',
    recording: '復元された録音',
    untitled: '無題の会議',
    recordingEnded:
      '画面が再読み込みされたため、録音が止まりました。ここまでの録音は残っています。続きを録音するには、新しい会議を開始してください。',
    waiting:
      '録音済みの会議をまだ{folder}に保存できません。ディスクが接続されていて、空き容量があるか確認してください。保存は自動で再試行されます。',
  },
  obsidian: {
    vaultMissing: '保管庫フォルダが見つかりません。ドライブを接続するか、フォルダを選び直してください。',
    meetings: 'Tavrineの会議',
    unknownParticipants: '参加者不明',
    summary: '要約',
    notes: 'ノート',
    transcript: '文字起こし',
  },
}
