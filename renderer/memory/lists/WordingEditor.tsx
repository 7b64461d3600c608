/*
 * A form for rewording a text, which owns no state: value and busy come in, and typing, saving and
 * cancelling go out through callbacks. It takes the focus when it appears and sets the caret
 * behind the last character, so typing continues the text.
 */
import { Button } from '../../kit/Button.tsx'
import { Form } from '../../kit/Form.tsx'
import { textareaClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'

interface WordingEditorProps {
  value: string
  busy: boolean
  /**
   * Receives the text exactly as typed. Blankness is judged on a trimmed copy, so trimming what is
   * saved is up to the caller.
   */
  onChange: (text: string) => void
  /**
   * Gets no text, so the caller must save the value it last passed in.
   */
  onSave: () => void
  onCancel: () => void
}

export function WordingEditor({ value, busy, onChange, onSave, onCancel }: WordingEditorProps) {
  const t = useTranslate()
  const label = t('memory.proposals.editPlaceholder')
  return (
    <Form className={layout.list} onSubmit={onSave} onCancel={onCancel}>
      <textarea
        // biome-ignore lint/a11y/noAutofocus: the user has just asked for it
        autoFocus
        onFocus={({ target }) => target.setSelectionRange(target.value.length, target.value.length)}
        className={textareaClass}
        aria-label={label}
        placeholder={label}
        value={value}
        onChange={event => onChange(event.target.value)}
      />
      <div className={layout.buttons}>
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          {t('memory.common.cancel')}
        </Button>
        <Button size="sm" disabled={busy || !value.trim()}>
          {t('memory.common.save')}
        </Button>
      </div>
    </Form>
  )
}
