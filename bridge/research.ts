import { listener, request } from './contract.ts'

export const research = {
  start: request<[unknown], unknown>(),
  list: request<[unknown], unknown>(),
  get: request<[unknown], unknown>(),
  cancel: request<[unknown], unknown>(),
  remove: request<[unknown], unknown>('research:delete'),
  pin: request<[unknown, unknown], unknown>(),
  onUpdate: listener<unknown>(),
  onDispatched: listener<unknown, 'chat:researchDispatched'>('chat:researchDispatched'),
  onSuggested: listener<unknown, 'chat:researchSuggested'>('chat:researchSuggested'),
}
