/*
 * Lists the sample meetings, with their visibility, links and spoken lines, as plain data for
 * building the sample company. Teams, people, contacts and accounts are named by the ids of the
 * sample directory and must exist there. The ages matter to the figures: the meeting of 33 days
 * ago falls outside the 30-day counts, while the one of 24 days ago is still inside.
 */
import type { VisibilityLevel } from '../../common/company/visibility.ts'
import { PRODUCT, SALES, sampleId } from './sample-directory.ts'

interface SampleMeeting {
  id: string
  /**
   * Empty for the protected meeting, whose summary and only line are empty as well, so no readable
   * text of it stands here.
   */
  title: string
  /** Counted from now, so that the sample never grows old. */
  daysAgo: number
  visibility: VisibilityLevel
  /**
   * Given for the meetings with 'team' visibility, which need a team to be visible to.
   */
  teamId?: string
  /**
   * Ties a meeting to a restricted category of the policy, if the policy has one with this id. Its
   * visibility limit then applies to the meeting when the policy is updated.
   */
  category?: string
  /**
   * The `id` of a sample account; left out for internal meetings.
   */
  accountId?: string
  summary: string
  /** The first speaker owns the meeting. Speakers are ids of sample people and contacts. */
  lines: Array<[speakerId: string, text: string]>
}

/** One of each kind, so that every rule of access shows. */
export const sampleMeetings: SampleMeeting[] = [
  {
    id: sampleId(301),
    title: 'Weekly company meeting',
    daysAgo: 1,
    visibility: 'company',
    summary: 'We decided to move the spring launch to April.',
    lines: [
      ['aoki', 'We decided to move the spring launch to April.'],
      ['evans', 'I will finish the load test by Friday.'],
      ['chiba', 'The biggest risk in our open deals is the shipping budget.'],
    ],
  },
  {
    id: sampleId(302),
    title: 'Sample Shipping: pricing',
    daysAgo: 3,
    visibility: 'team',
    teamId: SALES,
    accountId: 'shipping',
    summary: 'The pilot went well, but the budget is not approved yet.',
    lines: [
      ['chiba', 'Thank you for running the pilot with us this month.'],
      ['hara', 'The dispatchers save about an hour a day.'],
      ['goto', 'The price is above our budget for this year.'],
      ['chiba', 'I will send a revised quote next week.'],
    ],
  },
  {
    id: sampleId(303),
    title: 'サンプル製パン 導入打ち合わせ',
    daysAgo: 9,
    visibility: 'company',
    accountId: 'bakery',
    summary: '契約がまとまり、来月に研修を行うことを決めました。',
    lines: [
      ['doi', 'ご契約ありがとうございます。研修の日程を決めましょう。'],
      ['ito', '来月の第二週が都合がよいです。'],
    ],
  },
  {
    id: sampleId(304),
    title: 'Product planning',
    daysAgo: 16,
    visibility: 'team',
    teamId: PRODUCT,
    summary: 'Offline mode comes before the new reports.',
    lines: [
      ['evans', 'Offline mode should come before the new reports.'],
      ['aoki', 'Agreed. I will tell the sales team.'],
    ],
  },
  {
    id: sampleId(305),
    title: 'Sample Shipping: discount limits',
    daysAgo: 24,
    visibility: 'executive',
    accountId: 'shipping',
    summary: 'The discount may not exceed twelve percent.',
    lines: [
      ['aoki', 'The discount may not exceed twelve percent.'],
      ['baker', 'I will write that into the contract template.'],
    ],
  },
  {
    id: sampleId(306),
    title: 'Annual review',
    daysAgo: 33,
    visibility: 'participants',
    category: 'hr_review',
    summary: 'Goals for the next year were agreed.',
    lines: [
      ['baker', 'Let us go through your goals for the next year.'],
      ['evans', 'I would like to lead a project of my own.'],
    ],
  },
  // its owner uses zero-access encryption for it
  { id: sampleId(307), title: '', daysAgo: 5, visibility: 'company', summary: '', lines: [['evans', '']] },
]

/**
 * Must stay the id of the last entry above. That entry keeps one line with no text, because the
 * first speaker is what gives a meeting its owner.
 */
export const PROTECTED_MEETING = sampleId(307)
