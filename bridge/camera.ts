/*
 * Shows something on a chosen display, or hides it again.
 */
import { request } from './contract.ts'

export const camera = {
  show: request<[displayId?: string]>(),
  hide: request(),
}
