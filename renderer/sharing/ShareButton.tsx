/*
 * Renders the share button and its popover, where the user picks media, password and expiry before
 * a link is made, copied or removed. The state of the share comes from useShareLink, which gets
 * the open state back so that it asks whether the link is published only while the popover is
 * open. Opening also runs prepare, whose sync pull createShareLink later waits for. The media
 * choices take another path: they are stored settings, shared by all meetings, and reach the hook
 * only as arguments of createShareLink.
 */
import { Check, Link, Share2 } from 'lucide-react'
import { useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { setQueryData, useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ConfirmButtons } from '../kit/ConfirmDialog.tsx'
import { selectClass } from '../kit/fields.ts'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { Popover } from '../kit/Popover.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { TextField } from '../kit/TextField.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatDateTime } from '../texts/short-date.ts'
import styles from './ShareButton.module.css'
import type { ExpiryChoice } from './share-rules.ts'
import { useShareLink } from './use-share-link.ts'

/**
 * The select casts its value to ExpiryChoice, so the keys here must be those of the lifetimes in
 * share-rules.ts. A key unknown there would find no lifetime, and the share would keep the expiry
 * it has.
 */
const expiryTexts = {
  never: 'review.expiryNever',
  '1d': 'review.expiry1d',
  '1w': 'review.expiry1w',
  '1m': 'review.expiry1m',
} as const

/** Makes a public link to an encrypted copy of the meeting. */
export function ShareButton({ meetingId, hasVideo }: { meetingId: string; hasVideo: boolean }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [isOpen, setIsOpen] = useState(false)
  // The names not picked out here stay in actions: createShareLink, removeLink, keepLink,
  // mustReplace and isPublished.
  const { share, choices, choose, protect, link, creating, copied, error, prepare, ...actions } =
    useShareLink(meetingId, isOpen)
  // Both flags belong to the settings and not to this meeting, so a change here is also the preset
  // for the next meeting that is shared.
  const [includeAudio, setIncludeAudio] = useStoredFlag('shareIncludeAudio')
  const [wantsVideo, setIncludeVideo] = useStoredFlag('shareIncludeVideo')
  // While true, a confirmation takes the place of the remove button. removeLink returns normally
  // after an unsuccessful result too, so the question closes either way and the error message
  // tells what went wrong.
  const [asksToRemove, setAsksToRemove] = useState(false)
  // The stored wish may come from a meeting that had a video. Without one here it counts as off,
  // but the setting itself stays as it is.
  const includeVideo = wantsVideo && hasVideo
  // Completes the text keys below, as in review.uploadingVideo or review.linkWorksAudio. Video
  // wins when both are ticked; with neither it is false, and the plain saving text is shown.
  const medium = includeVideo ? 'Video' : includeAudio && 'Audio'
  // With an end already set, the select offers it as an extra option that stands for no change.
  // Picking '1w' sets expiry to '1w'; going back to the dated option sets it to null, which keeps
  // the published end. Without an end, an untouched choice shows as never.
  const expiresAt = share?.expires_at

  const trigger = (
    <Button variant="secondary" size="sm" title={t('review.shareTooltip')}>
      <Share2 size={15} aria-hidden />
      {t('review.share')}
    </Button>
  )
  return (
    <Popover
      label={t('review.shareTitle')}
      trigger={trigger}
      align="end"
      className={styles.panel}
      onOpenChange={open => {
        // The hook's isPublished query is enabled by this state, so a closed popover doesn't ask.
        setIsOpen(open)
        // Starting on opening gives the sync pull a head start, so that a later click on the copy
        // button waits less for it.
        if (open) prepare()
      }}
    >
      <h2 className={layout.heading}>{t('review.shareTitle')}</h2>
      <p className={styles.note}>{t('review.shareDesc')}</p>
      <CheckBox label={t('review.includeAudio')} checked={includeAudio} onChange={setIncludeAudio} />
      {hasVideo && (
        <CheckBox label={t('review.includeVideo')} checked={includeVideo} onChange={setIncludeVideo} />
      )}
      {includeVideo && <p className={styles.note}>{t('review.videoNote')}</p>}
      <CheckBox label={t('review.setPassword')} checked={protect} onChange={on => choose({ protect: on })} />
      {protect && (
        <>
          <TextField
            type="password"
            autoComplete="new-password"
            label={t('review.passwordPlaceholder')}
            value={choices.password}
            onChange={password => choose({ password })}
          />
          <TextField
            type="password"
            autoComplete="new-password"
            label={t('review.passwordConfirmPlaceholder')}
            value={choices.confirmation}
            onChange={confirmation => choose({ confirmation })}
          />
          <p className={styles.note}>
            {t(share?.password_protected ? 'review.passwordKeptNote' : 'review.passwordNote')}
          </p>
        </>
      )}
      <label className={styles.expiry}>
        {t('review.expiresIn')}
        <select
          className={selectClass}
          value={choices.expiry ?? (expiresAt ? '' : 'never')}
          onChange={({ target }) => choose({ expiry: (target.value as ExpiryChoice | '') || null })}
        >
          {expiresAt && <option value="">{formatDateTime(expiresAt, lang)}</option>}
          {Object.entries(expiryTexts).map(([value, text]) => (
            <option key={value} value={value}>
              {t(text)}
            </option>
          ))}
        </select>
      </label>
      {actions.mustReplace ? (
        <>
          <p className={styles.note} role="alert">
            {t('review.otherLink')}
          </p>
          <ConfirmButtons
            confirmLabel={t('review.replaceLink')}
            onConfirm={() => void actions.createShareLink({ includeAudio, includeVideo, replace: true })}
            onClose={actions.keepLink}
          />
        </>
      ) : (
        <Button onClick={() => void actions.createShareLink({ includeAudio, includeVideo })}>
          {copied ? <Check size={16} aria-hidden /> : <Link size={16} aria-hidden />}
          {t(copied ? 'review.linkCopied' : 'review.copyLink')}
        </Button>
      )}
      {link && (
        <p className={styles.link} data-testid="share-link">
          {link}
        </p>
      )}
      {actions.isPublished && !asksToRemove && (
        <Button variant="ghost" size="sm" onClick={() => setAsksToRemove(true)}>
          {t('review.removeLink')}
        </Button>
      )}
      {asksToRemove && (
        <>
          <p className={styles.note} role="alert">
            {t('review.removeLinkNote')}
          </p>
          <ConfirmButtons
            confirmLabel={t('review.removeLink')}
            onConfirm={() => void actions.removeLink().then(() => setAsksToRemove(false))}
            onClose={() => setAsksToRemove(false)}
          />
        </>
      )}
      {creating && (
        <p className={styles.progress} role="status">
          <Spinner />
          {t(medium ? `review.uploading${medium}` : 'review.savingShare')}
        </p>
      )}
      {!creating && !error && medium && link && (
        <p className={styles.note}>{t(`review.linkWorks${medium}`)}</p>
      )}
      {error && <Message kind="error">{error}</Message>}
    </Popover>
  )
}

/**
 * A boolean setting in the shape of useState, read through the query cache.
 */
function useStoredFlag(name: 'shareIncludeAudio' | 'shareIncludeVideo'): [boolean, (on: boolean) => void] {
  const key = ['settings', 'get', name] as const
  const { data } = useBridgeQuery(key, pellwyn => pellwyn.settings.get(name))
  const store = (on: boolean) => {
    // The cache is written before the setting, so the checkbox moves without waiting for the main
    // process.
    setQueryData(key, on)
    void resultOf(bridge()?.settings.set(name, on))
  }
  // Until the setting has been read, data is undefined. Boolean makes that false and keeps the
  // checkbox controlled from its first render.
  return [Boolean(data), store]
}

/**
 * Holds no state of its own: the tick follows checked, so a click shows only once the parent has
 * taken over the new value. The label encloses the input, which makes its text clickable too.
 */
function CheckBox({
  label,
  checked,
  onChange,
}: {
  label: string
  checked: boolean
  onChange: (on: boolean) => void
}) {
  return (
    <label className={styles.check}>
      <input type="checkbox" checked={checked} onChange={event => onChange(event.target.checked)} />
      {label}
    </label>
  )
}
