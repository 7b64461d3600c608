const PREAMBLES = [
  /^(?:(?:since|as|because)\s+)?(?:the|your|this)\s+question\s+(?:doesn['’]t|does not|didn['’]t|did not|never)\s+(?:name|specify|mention|say|identify|point\s+to|refer\s+to|single\s+out)\b.*?(?:[.!:](?=\s|$)|\n|$)/i,
  /^ご?質問(?:で|には|では|の中で)?[^。\n]{0,40}(?:特定|指定|明示|名前|記載|挙げ)[^。\n]{0,20}?(?:ない|ません|ず)[^。\n]*(?:。|\n|$)/,
]

/** Cuts an opening sentence such as "The question doesn't name a meeting.", unless it is all there is. */
export function stripQuestionPreamble(answer: string): string {
  const text = answer.trimStart()
  const preamble = PREAMBLES.find(pattern => pattern.test(text))
  return (preamble && text.replace(preamble, '').trimStart()) || answer
}
