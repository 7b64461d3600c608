/*
 * Shows whether each permission that dictation needs has been granted, with a button to ask for a
 * missing one, and tells other views whether any is lacking.
 */
import { Check } from 'lucide-react'
import { PERMISSION_KINDS, type PermissionKind } from '../../../common/dictation/helper-protocol.ts'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { Button } from '../../kit/Button.tsx'
import { Tag } from '../../kit/Chip.tsx'
import { SettingsRow } from '../../kit/Section.tsx'
import { useTranslate } from '../../texts/language.tsx'

/**
 * The microphone's state is a word, the others are booleans. While `permissions` is still null,
 * nothing counts as granted.
 */
const isGranted = ({ permissions }: DictationStatus, kind: PermissionKind) =>
  permissions?.[kind] === (kind === 'microphone' ? 'granted' : true)

export const needsPermissions = (state: DictationStatus): boolean => state.platform === 'darwin'

/**
 * Null permissions mean not known yet, so this stays false then, although the rows already show
 * each one as missing.
 */
export function lacksPermission(state: DictationStatus): boolean {
  return (
    needsPermissions(state) &&
    state.permissions !== null &&
    !PERMISSION_KINDS.every(kind => isGranted(state, kind))
  )
}

function allow(kind: PermissionKind): void {
  void bridge()?.dictation.requestPermission(kind)
  // For the other kinds the matching settings pane is opened as well; the microphone is only
  // requested.
  if (kind !== 'microphone') void bridge()?.dictation.openPermissionPane(kind)
}

export function PermissionRows({ state, readOnly }: { state: DictationStatus; readOnly?: boolean }) {
  const t = useTranslate()
  return PERMISSION_KINDS.map(kind => (
    <SettingsRow
      key={kind}
      title={t(`dictation.permissions.${kind}`)}
      description={t(`dictation.permissions.${kind}Desc`)}
    >
      {isGranted(state, kind) ? (
        <Tag tone="accent" icon={Check}>
          {t('dictation.permissions.granted')}
        </Tag>
      ) : (
        <>
          <Tag tone="warn">{t('dictation.permissions.missing')}</Tag>
          {!readOnly && (
            <Button variant="secondary" size="sm" onClick={() => allow(kind)}>
              {t('dictation.permissions.grant')}
            </Button>
          )}
        </>
      )}
    </SettingsRow>
  ))
}
