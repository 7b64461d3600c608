/*
 * Holds the invented people, customer accounts and contacts of the sample company as plain data.
 * Records point to each other by short string ids: a person to a manager, an account to the person
 * who owns it, a contact to an account and a superior. The compiler sees only strings there, so
 * renaming an id means changing every reference, including the speakers in the sample meetings.
 */
import type { DealStage } from '../../common/company/deals.ts'
import type { AccountStatus, ContactRole, Strength } from '../../common/company/directory.ts'
import type { CompanyRole } from '../../common/company/roles.ts'

/** Fixed ids that are valid UUIDs: 1… are people, 2… teams, 3… meetings. */
export const sampleId = (n: number) => `5a3b1e00-0000-4000-8000-${String(n).padStart(12, '0')}`

/**
 * sampleId(201) pads the number to twelve digits and gives '5a3b1e00-0000-4000-8000-000000000201'.
 * The same number gives the same id at every start, so stored data keeps matching.
 */
export const SALES = sampleId(201)
export const PRODUCT = sampleId(202)
export const PEOPLE = sampleId(203)

export interface SamplePerson {
  /**
   * The key that managerId, ownerPersonId and meeting speakers refer to. It is separate from
   * userId because somebody without an account needs one too.
   */
  id: string
  /** Empty for somebody who is only in the directory. */
  userId: string
  /**
   * May be empty, as for people with only a Latin name, so nameEn is the one to fall back on.
   */
  nameJa: string
  nameEn: string
  titleJa: string
  titleEn: string
  role: CompanyRole
  teamId?: string
  /**
   * Another person's `id`, missing at the top. The chain from fujii runs through doi and chiba to
   * aoki; a loop would leave it without an end.
   */
  managerId?: string
}

export const samplePeople: SamplePerson[] = [
  {
    id: 'aoki',
    userId: sampleId(101),
    nameJa: '青木 恵',
    nameEn: 'Megumi Aoki',
    titleJa: '代表取締役',
    titleEn: 'Chief executive',
    role: 'owner',
  },
  {
    id: 'baker',
    userId: sampleId(102),
    nameJa: '',
    nameEn: 'Tom Baker',
    titleJa: '人事部長',
    titleEn: 'Head of people',
    role: 'admin',
    teamId: PEOPLE,
    managerId: 'aoki',
  },
  {
    id: 'chiba',
    userId: sampleId(103),
    nameJa: '千葉 健',
    nameEn: 'Ken Chiba',
    titleJa: '営業部長',
    titleEn: 'Head of sales',
    role: 'lead',
    teamId: SALES,
    managerId: 'aoki',
  },
  {
    id: 'doi',
    userId: sampleId(104),
    nameJa: '土井 彩',
    nameEn: 'Aya Doi',
    titleJa: '営業担当',
    titleEn: 'Account manager',
    role: 'member',
    teamId: SALES,
    managerId: 'chiba',
  },
  {
    id: 'evans',
    userId: sampleId(105),
    nameJa: '',
    nameEn: 'Nora Evans',
    titleJa: 'エンジニア',
    titleEn: 'Engineer',
    role: 'member',
    teamId: PRODUCT,
    managerId: 'aoki',
  },
  {
    id: 'fujii',
    userId: '',
    nameJa: '藤井 翔',
    nameEn: 'Sho Fujii',
    titleJa: '営業アシスタント',
    titleEn: 'Sales assistant',
    role: 'member',
    teamId: SALES,
    managerId: 'doi',
  },
]

export interface SampleAccount {
  id: string
  nameJa: string
  nameEn: string
  industryJa: string
  industryEn: string
  hqCityJa: string
  hqCityEn: string
  /**
   * The .example ending is reserved, so these domains can't belong to a real business.
   */
  domain: string
  employees: number
  status: AccountStatus
  /**
   * The `id` of a sample person, not a userId.
   */
  ownerPersonId: string
  /**
   * One deal for each account, which is why the overview uses the account's id as the deal's id
   * too. A confidence under 50 is listed there as at risk: 40 for shipping is, 100 for the bakery
   * isn't.
   */
  deal: { stage: DealStage; confidence: number; next_step: string; risks: string[] }
}

export const sampleAccounts: SampleAccount[] = [
  {
    id: 'shipping',
    nameJa: 'サンプル海運',
    nameEn: 'Sample Shipping',
    industryJa: '物流',
    industryEn: 'Logistics',
    hqCityJa: '神戸',
    hqCityEn: 'Kobe',
    domain: 'shipping.example',
    employees: 1200,
    status: 'pilot',
    ownerPersonId: 'chiba',
    deal: {
      stage: 'negotiation',
      confidence: 40,
      next_step: 'Send the revised quote',
      risks: ['The budget is not approved yet'],
    },
  },
  {
    id: 'bakery',
    nameJa: 'サンプル製パン',
    nameEn: 'Sample Bakery',
    industryJa: '食品',
    industryEn: 'Food',
    hqCityJa: '札幌',
    hqCityEn: 'Sapporo',
    domain: 'bakery.example',
    employees: 85,
    status: 'customer',
    ownerPersonId: 'doi',
    deal: { stage: 'won', confidence: 100, next_step: 'Plan the training day', risks: [] },
  },
]

export interface SampleContact {
  id: string
  nameJa: string
  nameEn: string
  titleJa: string
  titleEn: string
  accountId: string
  roles: ContactRole[]
  strength: Strength
  /**
   * Another contact's `id`; hara reports to goto, and both belong to the same account.
   */
  reportsToId?: string
}

/**
 * Ids here must differ from those of samplePeople, since a meeting names its speakers from both
 * lists without saying which.
 */
export const sampleContacts: SampleContact[] = [
  {
    id: 'goto',
    nameJa: '後藤 誠',
    nameEn: 'Makoto Goto',
    titleJa: '財務部長',
    titleEn: 'Head of finance',
    accountId: 'shipping',
    roles: ['decision_maker', 'blocker'],
    strength: 'weak',
  },
  {
    id: 'hara',
    nameJa: '原 由紀',
    nameEn: 'Yuki Hara',
    titleJa: '業務課長',
    titleEn: 'Operations manager',
    accountId: 'shipping',
    roles: ['champion', 'user'],
    strength: 'strong',
    reportsToId: 'goto',
  },
  {
    id: 'ito',
    nameJa: '伊藤 花',
    nameEn: 'Hana Ito',
    titleJa: '店長',
    titleEn: 'Store manager',
    accountId: 'bakery',
    roles: ['user'],
    strength: 'medium',
  },
]
