/*
 * A text box to try dictation in, which tells its owner whether it holds any text and shows a
 * confirmation when the owner says it worked.
 */
import type { ComponentProps } from 'react'
import { textareaClass } from '../kit/fields.ts'
import { Message } from '../kit/Message.tsx'
import { useTranslate } from '../texts/language.tsx'

interface PracticeBoxProps extends ComponentProps<'textarea'> {
  worked: boolean
  /**
   * Called on every change; spaces and line breaks alone count as no text.
   */
  onText: (hasText: boolean) => void
}

export function PracticeBox({ worked, onText, ...rest }: PracticeBoxProps) {
  const t = useTranslate()
  return (
    <>
      <textarea
        className={textareaClass}
        rows={2}
        aria-label={t('dictation.page.tryTitle')}
        onChange={({ target }) => onText(target.value.trim() !== '')}
        {...rest}
      />
      {worked && <Message>{t('dictation.page.tryOk')}</Message>}
    </>
  )
}
