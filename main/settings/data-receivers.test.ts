/*
 * Checks the names that texts show for whoever gets audio and text, from the service addresses and
 * the environment together.
 */
import { expect, test } from 'vitest'
import { PROVIDER_HOSTS } from '../../common/providers.ts'
import { dataReceivers } from './data-receivers.ts'
import { serviceEndpoints } from './service-endpoints.ts'
import type { ServiceHosts } from './service-hosts.ts'

/**
 * An address of no known provider is named by its host and port.
 */
const ownModels = { models: { llmChatUrl: 'http://127.0.0.1:8080/v1/chat/completions' } }

test.each([
  [{}, {}, { ownSpeech: 'Soniox', ownModel: 'OpenRouter' }],
  [{ TAVRINE_MODEL_KEY: 'key' }, {}, { ownModel: 'OpenRouter', startModel: 'OpenRouter' }],
  [{ TAVRINE_MODEL_API: 'http://gpu:8080/v1' }, {}, { ownModel: 'OpenRouter', startModel: 'gpu:8080' }],
  [
    { TAVRINE_BACKUP_SPEECH_KEY: 'key' },
    ownModels,
    { ownModel: '127.0.0.1:8080', startBackupSpeech: 'Deepgram' },
  ],
])('with %j, and hosts %j, the texts name who gets audio and text', (env, hosts, named) => {
  const endpoints = serviceEndpoints({ ...PROVIDER_HOSTS, ...hosts } as ServiceHosts)
  const receivers = dataReceivers(endpoints, env)
  expect(receivers).toMatchObject(named)
  // The match above passes over additional names, so this catches a start provider that the
  // environment didn't set up.
  expect(Object.keys(receivers).filter(name => name.startsWith('start'))).toEqual(
    Object.keys(named).filter(name => name.startsWith('start')),
  )
})
