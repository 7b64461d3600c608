/*
 * Supplies the Japanese wording for the contacts area: the welcome page, the list with its groups,
 * the chat, the clean-up and what was saved or left out. The English dictionary comes in as a type
 * only, so it adds nothing at run time but settles which keys must exist here.
 */
import type { vault as English } from '../en/vault.ts'

/**
 * The annotation makes a missing key, or one that English doesn't have, a compile error. Names in
 * braces are filled in at run time and must keep their spelling: with n = 3, `cleanupConfirm`
 * reads 「3件を削除」.
 */
export const vault: typeof English = {
  vault: '連絡先',
  hideVault: '連絡先を隠す',
  showVault: '連絡先を表示',

  welcomeTitle: 'Tavrineへようこそ',
  welcomeDesc:
    'あなたのことを知るほど、Tavrineは賢くなります。自分のことや一緒に仕事をする人のことを思いつくままに書くだけで、連絡先に整理します。内容はいつでも編集できます。',
  welcome1: 'あなたのこと：役職、会社、取り組んでいる仕事。',
  welcome2: 'よく会う人々と、その役職。',
  welcome3: '顧客やパートナー。',
  tellAboutYou: '自分のことをTavrineに伝える',
  tryHeader: '例：',
  try1: '「今週の会議ではどんなことがあった？」',
  try2: '「価格について何が決まった？」',
  try3: '「佐藤さんは、新しい顧客のみどり商事の営業部長です」（連絡先を更新）',
  onboardingStarter:
    '自己紹介です。[会社名]で[役職]をしている[名前]です。会社の事業は[事業内容]です。よく会う人々：',

  tavrineVault: '連絡先',
  graphTooltip: 'グラフ表示を開く',
  cleanUp: '整理',
  cleaning: '整理中…',
  cleanUpTooltip: 'あなたの人脈と関係のない項目を削除',
  rebuild: '再構築',
  building: '再構築中…',
  searchVault: '検索',
  you: 'あなた',
  me: '自分',
  organizations: '組織',
  people: '人物',
  tools: 'ツール',
  vaultEmpty:
    '連絡先はまだありません。仕事仲間や顧客のことをチャットで伝えるか、会議から再構築してください。',
  noVaultMatch: '「{q}」に一致するものがありません。',

  askBusiness: '仕事のことを何でも質問してください',
  send: '送信',
  newChat: '新しいチャット',
  history: '履歴',
  deleteChat: 'チャットを削除',

  readingMeetings: '会議を読み込み中…',
  learningMeetings: '会議から学習中 {done}/{total}…',
  cleanedUp: 'あなたと関係のない項目を{n}件整理しました',
  cleanupIntro: '削除する項目と重複候補を確認してください。確定するまで何も変更されません。',
  removalCandidates: '削除する項目',
  mergeSuggestions: '重複候補',
  noRemovalCandidates: '削除が必要な項目はありません。',
  noMergeSuggestions: '重複候補は見つかりませんでした。',
  cleanupConfirm: '{n}件を削除',
  undo: '元に戻す',
  undone: '連絡先を元の状態に戻しました',

  noteMicStop: '停止',

  savedToVault: '連絡先に保存：{summary}',
  savedToVaultMore: '連絡先に保存：{summary}（他{n}件）',
  notSaved: 'はっきりしないか、名前が重複するため、保存しませんでした：{summary}',
  noAnswer: '（回答なし）',
  noteCitation: 'メモ: {title}',

  kindPerson: '人物',
  kindOrg: '組織',
  kindTool: 'ツール',
}
