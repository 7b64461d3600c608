/*
 * Joins a source and its message in Japanese with a full-width colon.
 */
import type { toast as English } from '../en/toast.ts'

export const toast: typeof English = {
  withSource: '{source}：{message}',
}
