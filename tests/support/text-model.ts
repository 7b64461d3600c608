import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'

/** A provider's language model: gives a dictated text back as it is, and rewrites a selection in capitals. */
export async function startTextModel(delayMs = 0) {
  const server = createServer(async (request, response) => {
    const { messages } = JSON.parse(await text(request))
    const asked = JSON.parse(messages.at(-1).content)
    const content = asked.selection?.toUpperCase() ?? asked.text
    await sleep(delayMs)
    response.end(JSON.stringify({ choices: [{ message: { content }, finish_reason: 'stop' }] }))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { env: { TAVRINE_MODEL_API: address, TAVRINE_MODEL_KEY: 'key' }, close: () => void server.close() }
}
