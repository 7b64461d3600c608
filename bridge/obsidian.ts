import { request } from './contract.ts'

export const obsidian = {
  connect: request<[], unknown>(),
  disconnect: request<[], unknown>(),
  getStatus: request<[], unknown>(),
  syncAll: request<[], unknown>(),
}
