/*
 * Gives the Japanese wording for the contact graph: filters, colours, connection depth, layout
 * forces, time-lapse and the node list. The `ego…` strings describe single connections, such as
 * shared meetings, attendance or a mention. They take `{n}`, while the depth, node list and edge
 * counts take `{count}`.
 */
import type { graph as English } from '../en/graph.ts'

/**
 * Keys for one have the number written in: `depthOne` reads "1段階先まで", and `depthMany` with
 * `{count}` as 3 reads "3段階先まで". `nodeAriaLabel` needs a Japanese word for `{type}`, because a raw
 * type value would appear unchanged in the label. `noDatedMeetings` gives the reason why playback
 * cannot run: the time-lapse depends on meeting dates.
 */
export const graph: typeof English = {
  title: 'ナレッジグラフ',
  localTitle: '{name}のつながり',

  egoMet: '{n} 件の会議で同席',
  egoMetOne: '1 件の会議で同席',
  egoAttended: 'この会議に参加',
  egoMentioned: 'この会議で話題に',
  egoRelated: '関連あり',
  egoMore: 'ほか {n} 件',
  egoEmpty: 'つながりはまだありません。',

  controls: 'グラフの操作',
  searchLabel: 'グラフを検索',
  searchPlaceholder: 'ノードを検索',
  nodeTypes: 'ノードの種類',
  filterPeople: '人物',
  filterOrganizations: '組織',
  filterMeetings: '会議',
  showOrphans: 'つながりのないノードを表示',

  groupsTitle: '色分け',
  groupNone: '色分けしない',
  groupOrganization: '組織',
  groupRecentMeetings: '最近の会議',

  timeRange: '会議の日付',
  timeAll: '全期間',
  timePastMonth: '過去1か月',
  timePastThreeMonths: '過去3か月',
  timePastSixMonths: '過去6か月',
  timePastYear: '過去1年',

  depth: 'つながりの範囲',
  depthOne: '1段階先まで',
  depthMany: '{count}段階先まで',

  display: '表示',
  nodeSize: 'ノードの大きさ',
  linkThickness: '線の太さ',
  labelFade: 'ラベルの見えやすさ',
  forces: '配置',
  centerPull: '中心に集まる強さ',
  nodeSpacing: 'ノードの間隔',
  linkPull: 'つながりが引き合う強さ',
  resetForces: '配置をリセット',

  timeLapse: 'タイムラプス',
  play: '再生',
  pause: '一時停止',
  restart: '最初に戻す',
  speed: '速度',
  showingThrough: '{date}までの会議を表示しています。',
  noDatedMeetings: '日付のある会議がないため、再生できません。',

  zoomIn: '拡大',
  zoomOut: '縮小',
  showAll: '全体を表示',

  openNodeList: 'ノード一覧を開く',
  closeNodeList: 'ノード一覧を閉じる',
  nodeListSearch: 'グラフのノードを検索',
  nodeListCount: 'ノード{count}件',
  nodeListEmpty: '検索に一致するノードはありません。',
  nodeAriaLabel: '{name}、{type}、つながり{count}件',
  nodeTypeMeeting: '会議',

  openNode: '開く',
  renameNode: '名前を変更',
  mergeNode: '重複候補を確認',

  edgeMeetingOne: '共通の会議1件',
  edgeMeetingMany: '共通の会議{count}件',

  empty: 'グラフに表示するデータはまだありません。',
  emptyLocal: '{name}のつながりはまだありません。',
  noResults: '絞り込みに一致するノードはありません。',
}
