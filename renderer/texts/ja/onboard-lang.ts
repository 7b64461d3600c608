/*
 * Gives the Japanese wording for the optional spoken-language choice. `auto` describes pure
 * detection, and `bias` says that chosen languages are preferred without shutting out others.
 */
import type { onboardLang as English } from '../en/onboard-lang.ts'

export const onboardLang: typeof English = {
  title: 'ふだん話す言語は何ですか？',
  subtitle: '任意の項目です。設定でいつでも変更できます。',
  body: 'Tavrineは会議ごとに言語を自動で判別します（60以上の言語に対応）。ふだん話す言語を追加すると、精度が少し上がります。スキップしてもかまいません。',
  auto: '自動判別がオンです。言語はTavrineが判別します。',
  bias: '選んだ言語を優先して文字起こしします（他の言語も認識できます）。',
  skip: 'スキップ',
  save: '保存',
}
