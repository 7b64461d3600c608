/*
 * Shows a modal form for a message to support and sends it over the bridge with a topic, an
 * optional subject and an optional reply address. The outer component decides whether the form
 * exists at all; the inner one holds the draft and a state that goes from `form` to `sending`,
 * then to `sent` or, after a failure, back to `form`. The error is kept beside that state, so the
 * filled form stays on screen while the error shows below it.
 */
import { Check } from 'lucide-react'
import { useRef, useState } from 'react'
import type { SupportRequest } from '../../bridge/support.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import { labelClass, textareaClass } from '../kit/fields.ts'
import { Labelled } from '../kit/Labelled.tsx'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { TextField } from '../kit/TextField.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './SupportDialog.module.css'

type Topic = SupportRequest['kind']

interface SupportDialogProps {
  open: boolean
  onClose: () => void
  /** The reply address that is proposed. */
  accountEmail: string | null
  initialKind?: Topic
}

/**
 * The topics in the order of their buttons, each with the key of its text. `as const` keeps every
 * topic a literal instead of a plain string, so `setKind` can check it.
 */
const topics = [
  ['question', 'support.kindQuestion'],
  ['bug', 'support.kindBug'],
  ['feature', 'support.kindFeature'],
  ['other', 'support.kindOther'],
] as const

/**
 * Closing unmounts the form and drops the draft, so the next opening starts empty. The key does
 * the same while it is open: going from topic `bug` to `feature` without an address turns "bug
 * null" into "feature null", and React mounts a new form.
 */
export function SupportDialog({ open, ...props }: SupportDialogProps) {
  // another topic or address starts a fresh form
  return open ? <OpenDialog key={`${props.initialKind} ${props.accountEmail}`} {...props} /> : null
}

function OpenDialog({ onClose, accountEmail, initialKind = 'question' }: Omit<SupportDialogProps, 'open'>) {
  const t = useTranslate()
  const messageField = useRef<HTMLTextAreaElement>(null)
  const [kind, setKind] = useState<Topic>(initialKind)
  const [subject, setSubject] = useState('')
  const [message, setMessage] = useState('')
  // Like the topic, this reads its prop only when the form mounts; a later change of the prop gets
  // in because the key above mounts another form. Without an account address the field starts
  // empty.
  const [replyEmail, setReplyEmail] = useState(accountEmail ?? '')
  // Holds the key of a text, not the text, so it is translated at each render.
  const [error, setError] = useState<'support.errorEmpty' | 'support.errorGeneric' | null>(null)
  const [state, setState] = useState<'form' | 'sending' | 'sent'>('form')

  const send = async () => {
    // A message of spaces alone counts as empty. Returning before the state changes leaves the
    // form usable, with the cursor where something is missing.
    if (!message.trim()) {
      setError('support.errorEmpty')
      messageField.current?.focus()
      return
    }
    // Set before the wait, because it disables the submit button; otherwise a second press could
    // send the message twice.
    setState('sending')
    setError(null)
    // Optional fields left blank go as undefined, not as an empty string: the subject "  Login "
    // is sent as "Login", and one of three spaces as undefined.
    const result = await resultOf(
      bridge()?.support.submit({
        kind,
        subject: subject.trim() || undefined,
        message: message.trim(),
        replyEmail: replyEmail.trim() || undefined,
      }),
    )
    // After a failure the fields still hold what was typed, since only a success replaces the
    // form, so the user can simply send again.
    setState(result.success ? 'sent' : 'form')
    if (!result.success) setError('support.errorGeneric')
  }

  const sending = state === 'sending'
  // Focus goes to the message, the one field that must be filled, although the topic and the
  // subject stand above it.
  return (
    <ModalDialog
      open
      title={t(state === 'sent' ? 'support.sentTitle' : 'support.title')}
      description={state !== 'sent' && t('support.intro')}
      onClose={onClose}
      initialFocusRef={messageField}
      panelClassName={styles.panel}
    >
      {state === 'sent' ? (
        <div className={styles.sent}>
          <Check size={28} aria-hidden />
          <p>
            {t('support.sentBody', {
              email: replyEmail.trim() || accountEmail || '',
            })}
          </p>
          <Button onClick={onClose}>{t('support.close')}</Button>
        </div>
      ) : (
        <Form noValidate className={layout.stack} onSubmit={send}>
          <fieldset className={layout.wrap}>
            <legend className={labelClass}>{t('support.kindLabel')}</legend>
            {topics.map(([topic, text]) => (
              <Button
                key={topic}
                type="button"
                size="sm"
                variant={topic === kind ? 'accentSoft' : 'secondary'}
                className={topic === kind ? styles.chosen : undefined}
                aria-pressed={topic === kind}
                onClick={() => setKind(topic)}
              >
                {t(text)}
              </Button>
            ))}
          </fieldset>
          <Labelled label={t('support.subjectLabel')}>
            <TextField
              maxLength={200}
              placeholder={t('support.subjectPlaceholder')}
              value={subject}
              onChange={setSubject}
            />
          </Labelled>
          <Labelled label={t('support.messageLabel')}>
            <textarea
              ref={messageField}
              className={textareaClass}
              maxLength={8000}
              placeholder={t('support.messagePlaceholder')}
              value={message}
              onChange={event => {
                setMessage(event.target.value)
                // Without this, the complaint about an empty message would stay under a filled
                // field until the next attempt.
                setError(null)
              }}
            />
          </Labelled>
          <Labelled label={t('support.emailLabel')}>
            <TextField
              type="email"
              placeholder={t('support.emailHint')}
              value={replyEmail}
              onChange={setReplyEmail}
            />
          </Labelled>
          <p className={layout.soft}>{t('support.contextNote')}</p>
          {error && (
            <p role="alert" className={layout.danger}>
              {t(error)}
            </p>
          )}
          <footer className={layout.buttons}>
            <Button type="button" variant="secondary" disabled={sending} onClick={onClose}>
              {t('support.close')}
            </Button>
            <Button type="submit" disabled={sending}>
              {sending && <Spinner />}
              {t(sending ? 'support.sending' : 'support.send')}
            </Button>
          </footer>
        </Form>
      )}
    </ModalDialog>
  )
}
