/*
 * Checks that the address for embeddings is derived from the chat address, whether that comes from
 * the gateway or is configured.
 */
import { expect, test } from 'vitest'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import { serviceEndpoints } from './service-endpoints.ts'

test('who names only a chat server of their own sends no text for embeddings anywhere else', () => {
  const hosts = { ...localServiceHosts(1), llmGateway: 'https://models.example' }
  expect(serviceEndpoints(hosts).llmEmbedUrl).toBe('https://models.example/api/v1/embeddings')
  const llmChatUrl = 'http://127.0.0.1:8080/v1/chat/completions'
  // Just the ending "chat/completions" is replaced, so "/v1" stays.
  expect(serviceEndpoints({ ...hosts, models: { llmChatUrl } })).toMatchObject({
    llmChatUrl,
    llmEmbedUrl: 'http://127.0.0.1:8080/v1/embeddings',
  })
})
