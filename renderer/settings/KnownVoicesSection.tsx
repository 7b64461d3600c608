/*
 * Lists the voices the app knows and lets the user remove each one. The list comes from a cached
 * query; removing a voice writes the list that the bridge returns straight into that cache, so the
 * rows change without another request. A failed removal leaves the list alone and shows a toast.
 */
import { bridge } from '../bridge/pellwyn.ts'
import { setQueryData, useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Message } from '../kit/Message.tsx'
import { Section, SettingsBlock, SettingsRow } from '../kit/Section.tsx'
import { showToast } from '../kit/toast.ts'
import { shownName } from '../speakers/shown-name.ts'
import { useTranslate } from '../texts/language.tsx'
import { refusalText } from '../texts/refusal.ts'

/**
 * Shared by the query and by forget: both must use the same key, or a removal would not reach the
 * list on the page.
 */
const VOICES = ['voiceprint', 'list'] as const

export function KnownVoicesSection() {
  const t = useTranslate()
  const { data: voices, error } = useBridgeQuery(VOICES, ({ voiceprint }) => voiceprint.list())
  // Counts as available until the answer is in, so the text about missing recognition doesn't
  // flash up while loading.
  const { data: isAvailable = true } = useBridgeQuery(['voiceprint', 'isAvailable'], ({ voiceprint }) =>
    voiceprint.isAvailable(),
  )
  return (
    <Section title={t('settings.voicesTitle')}>
      <SettingsBlock description={t(isAvailable ? 'settings.voicesDesc' : 'settings.voicesMissing')}>
        {error && <Message kind="error">{t('failures.load')}</Message>}
        {isAvailable && voices?.length === 0 && <p>{t('settings.voicesEmpty')}</p>}
      </SettingsBlock>
      {voices?.map(({ name, entityId, isMe, sampleCount }) => (
        <SettingsRow
          key={entityId ?? name}
          title={isMe ? `${shownName(name)} (${t('settings.voicesYou')})` : name}
          description={t('settings.voicesSampleCount', { n: sampleCount })}
        >
          {/* by person where there is one: two people may share a name */}
          <Button variant="secondary" onClick={() => void forget(entityId ?? name)}>
            {t('settings.voicesForget')}
          </Button>
        </SettingsRow>
      ))}
    </Section>
  )
}

/**
 * The key is the entityId of a voice, or its name where it has none.
 */
async function forget(key: string): Promise<void> {
  const result = await resultOf(bridge()?.voiceprint.remove(key))
  if (result.success) setQueryData(VOICES, result.data)
  else showToast(refusalText('failures.forgetVoice', result), 'error')
}
