/*
 * Holds the window's blur event as one signal in an exported object.
 */
import { signal } from './contract.ts'

export const windowEvents = {
  onBlur: signal(),
}
