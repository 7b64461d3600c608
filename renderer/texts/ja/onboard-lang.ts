import type { onboardLang as English } from '../en/onboard-lang.ts'

export const onboardLang: typeof English = {
  title: 'ふだん話す言語は何ですか？',
  subtitle: '任意の項目です。設定でいつでも変更できます。',
  body: 'Tavrineは会議ごとに言語を自動で判別します（60以上の言語に対応）。ふだん話す言語を追加すると、精度が少し上がります。スキップしてもかまいません。',
  body_local:
    '文字起こしのキーがない間は、英語だけを認識します。キーがあれば会議ごとに言語を自動で判別し（60以上の言語に対応）、ここで追加した言語は精度が少し上がります。',
  auto: '自動判別がオンです。言語はTavrineが判別します。',
  auto_local: '何も選ばれていません。文字起こしのキーがあれば、言語はTavrineが判別します。',
  bias: '選んだ言語を優先して文字起こしします（他の言語も認識できます）。',
  bias_local: '文字起こしのキーがあれば、選んだ言語を優先して文字起こしします（他の言語も認識できます）。',
  skip: 'スキップ',
  save: '保存',
}
