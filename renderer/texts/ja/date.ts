/*
 * Gives Japanese day labels; with `{n}` as 3, `daysAgo` reads "3日前".
 */
import type { date as English } from '../en/date.ts'

export const date: typeof English = {
  today: '今日',
  yesterday: '昨日',
  daysAgo: '{n}日前',
}
