/*
 * Answers the read requests for people, contacts, accounts and deals. A handler finds its subject
 * with `entryOf`, which refuses an unknown id with 404, and then puts together facts computed for
 * the caller by the directory functions. Those get the subject's meetings whether or not the
 * caller may open them, and reduce them to the readable ones plus a count of the rest. The
 * handlers leave the company unchanged.
 */
import {
  accountFacts,
  contactFacts,
  graphAround,
  meetingFacts,
  meetingsWith,
  metWith,
  peopleOf,
} from './directory.ts'
import { type Call, type Endpoints, entryOf } from './endpoint.ts'
import { graphNames } from './meeting-endpoints.ts'
import { type Meeting, readable, weeklyActivity } from './meetings.ts'
import { sampleAccounts, sampleContacts, samplePeople } from './sample-directory.ts'

const contactsAt = (call: Call, accountId: string) =>
  sampleContacts
    .filter(contact => contact.accountId === accountId)
    .map(contact => contactFacts(call, contact))

function orgChart(call: Call) {
  const people = peopleOf(call)
  // Called without an argument it finds the people who have no manager, and these become the roots
  // of the chart.
  const reportsOf = (managerId?: string) => people.filter(person => person.managerId === managerId)
  // Recursion ends at people without reports. Somebody whose chain of managers doesn't lead to a
  // root is counted in `count` but appears in no branch.
  const nodesBelow = (managerId?: string): object[] =>
    reportsOf(managerId).map(person => ({
      ...graphNames(person),
      title_ja: person.titleJa,
      title_en: person.titleEn,
      team_name: person.teamName,
      on_tavrine: person.onTavrine,
      children: nodesBelow(person.id),
    }))
  // Counts levels: a root with one report gives 2, as the report adds 1 + 0 and the root 1 + 1.
  // The 0 is needed because `Math.max` of nothing is -Infinity.
  const depthBelow = (managerId?: string): number =>
    Math.max(0, ...reportsOf(managerId).map(({ id }) => 1 + depthBelow(id)))
  return { count: people.length, depth: depthBelow(), roots: nodesBelow() }
}

/** No model writes these: a meeting is a topic, and a line with "I will" an action item. */
function insights(meetings: Meeting[], personId: string) {
  // Sealed meetings have no title, summary or lines here, so they would only add blank topics.
  const spoken = meetings.filter(({ sealed }) => !sealed)
  if (spoken.length === 0) return null
  return {
    meetingsUsed: spoken.length,
    topics: spoken.map(({ id, title, summary }) => ({
      label: title,
      detail: summary,
      citations: [{ meetingId: id, line: null }],
    })),
    actionItems: spoken.flatMap(({ id, title, date, lines }) =>
      lines
        .filter(({ speakerId, text }) => speakerId === personId && text.includes('I will'))
        .map(({ text, line, start }) => ({
          text,
          line,
          start,
          meetingId: id,
          meetingTitle: title,
          meetingDate: date,
        })),
    ),
  }
}

function personDetail(call: Call) {
  const people = peopleOf(call)
  const person = entryOf(people, call)
  // Includes meetings the caller may not open, so it must go through `meetingFacts` or `readable`
  // before anything of it is returned.
  const all = meetingsWith(call, person.id)
  // `together` keeps the newest-first order of the call's meetings, which makes its first entry
  // the last time they met.
  const collaborators = (type: string, candidates: typeof samplePeople | typeof sampleContacts) =>
    metWith<(typeof candidates)[number]>(call, person.id, candidates).map(({ other, together }) => ({
      ...graphNames(other),
      type,
      title_ja: other.titleJa,
      title_en: other.titleEn,
      meetings: together.length,
      lastMet: together[0]?.date,
    }))
  // The manager and the reports come from the same `people` list as the person, so they carry the
  // same computed fields. Insights are worked out only when the request has `insights=1`, and from
  // readable meetings alone.
  return {
    person,
    ...meetingFacts(call, all),
    lastActive: person.lastActive,
    manager: people.find(({ id }) => id === person.managerId) ?? null,
    directReports: people.filter(({ managerId }) => managerId === person.id),
    activity: weeklyActivity(readable(call, all)),
    accountsOwned: sampleAccounts
      .filter(({ ownerPersonId }) => ownerPersonId === person.id)
      .map(account => accountFacts(call, account)),
    collaborators: {
      employees: collaborators('person', samplePeople),
      contacts: collaborators('contact', sampleContacts),
    },
    insights: call.url.searchParams.get('insights') === '1' ? insights(readable(call, all), person.id) : null,
  }
}

export const directoryEndpoints: Endpoints = {
  'GET /people': call => ({ people: peopleOf(call), teams: call.company.teams }),
  'GET /people/org-chart': orgChart,
  'GET /people/:id': personDetail,
  'GET /contacts': call => ({
    contacts: sampleContacts.map(contact => contactFacts(call, contact)),
  }),
  'GET /contacts/:id': call => {
    const contact = entryOf(sampleContacts, call)
    // The contact's own entry is taken out of the colleagues, since `contactsAt` returns everybody
    // at the account.
    return {
      contact: contactFacts(call, contact),
      ...meetingFacts(call, meetingsWith(call, contact.id)),
      reportsTo: sampleContacts.find(({ id }) => id === contact.reportsToId) ?? null,
      graph: graphAround(call, contact.id),
      colleagues: contactsAt(call, contact.accountId).filter(({ id }) => id !== contact.id),
    }
  },
  'GET /accounts': call => ({
    accounts: sampleAccounts.map(account => accountFacts(call, account)),
  }),
  'GET /accounts/:id': call => {
    // The deal is sent beside the account instead of within it. It is the one `accountFacts` has
    // built, with its redaction already applied.
    const { deal, ...account } = accountFacts(call, entryOf(sampleAccounts, call))
    // `counts` is left with the numbers of readable and hidden meetings.
    const { meetings: timeline, ...counts } = meetingFacts(call, meetingsWith(call, account.id))
    return {
      account,
      deal,
      timeline,
      ...counts,
      graph: graphAround(call, account.id),
      contacts: contactsAt(call, account.id),
    }
  },
  'GET /deals': call => ({
    deals: sampleAccounts.map(account => accountFacts(call, account).deal),
  }),
}
