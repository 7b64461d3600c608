/*
 * Drives one running app through the company features, first as a plain member and then, once
 * takeRole has switched the same app, as the owner. The tests share the window, the local services
 * and the data, so they have to run in order: a team made in one owner test is ticked in a later
 * one, and the last test signs out. Faults are injected with setFault and cleared after each test,
 * while uncaught page errors gather in one array that must then be empty. Results are read from
 * the page and also through the pellwyn bridge, because the page can show a change before it is
 * stored.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { PEOPLE, PRODUCT, SALES, sampleId } from '../../local-services/company/sample-directory.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { pressByHand } from '../support/hand.ts'
import type { App } from '../support/launch.ts'
import { launchAsMember, setFault, takeRole } from '../support/member.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

/**
 * Gives types only. The object lives in the page, so it can be used just in functions handed to
 * page.evaluate and not in this Node process.
 */
declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

let app: App
let sound: VirtualSound
const pageErrors: string[] = []
/**
 * One page action may wait up to 20 seconds, so a test made of many steps needs far more than the
 * runner's default.
 */
const TIMEOUT = { timeout: 60_000 }

/**
 * With a string, exact keeps 'Save' from also matching 'Save categories'. It has no effect when
 * the name is a regular expression.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
/**
 * A locator that matches several elements throws on waitFor, hence first(). A string matches as a
 * part of the text, so a case that needs the whole text passes an anchored expression.
 */
const sees = (text: string | RegExp) => app.page.getByText(text).first().waitFor()
const tab = (name: string) => app.page.getByRole('tab', { name }).click()
const sidebar = (entry: string) => app.page.getByTestId(`sidebar-${entry}`).click()
const startButton = () => app.page.getByRole('main').getByRole('button', { name: 'New meeting' })
const dialog = () => app.page.getByRole('dialog')
const box = (name: string) => app.page.getByRole('checkbox', { name })
const rowOf = (text: string) => app.page.getByRole('listitem').filter({ hasText: text })

/**
 * Serves any field that submits on Enter, the team name included. fill() replaces what was there
 * and leaves the focus in the field, which is why the key can be sent to the page as a whole.
 */
async function ask(placeholder: RegExp, question: string) {
  await app.page.getByPlaceholder(placeholder).fill(question)
  await app.page.keyboard.press('Enter')
}

beforeAll(async () => {
  // The sound has to run first, because its environment is handed to the app at launch.
  sound = await VirtualSound.start()
  app = await launchAsMember('member', sound.env)
  app.page.setDefaultTimeout(20_000)
  app.page.on('pageerror', error => pageErrors.push(error.message))
})
afterEach(async () => {
  // The fault is cleared before the check, so that a failed check can't leave it behind for the
  // next test. splice(0) empties the array as it reads it, so an error is charged to one test
  // only.
  await setFault(app, null)
  expect(pageErrors.splice(0)).toEqual([])
})
afterAll(async () => {
  await app.discard()
  await sound.close()
})

describe('a plain member', TIMEOUT, () => {
  test('asks the company and follows a citation to its line', async () => {
    await sidebar('company')
    await sees('Your chat can draw on 3 meetings.')
    // The fault is spent on the first question, so the retry behind 'Ask again' gets a whole
    // answer.
    await setFault(app, { path: '/api/enterprise/chat', cutAfter: 30, times: 1 })
    await ask(/^Ask about anything/, 'Who sends the revised quote?')
    await button('Ask again').click()
    await app.page
      .getByTitle(/I will send a revised quote/)
      .last()
      .click()
    await app.page.locator('[data-flash="true"]', { hasText: 'revised quote' }).waitFor()

    await ask(/about this meeting/, 'What about the budget?')
    await sees('Simple rules wrote this')
    await button('Back to Company').click()
    // A count of one shows two things: the conversation is still there on the way back, and the
    // retry did not add the question a second time.
    expect(await app.page.getByText('Who sends the revised quote?').count()).toBe(1)
  })

  test('lists only what they may open, and is refused the rest', async () => {
    await tab('Meetings')
    await sees('End to end protected, owner only.')
    await app.page.getByLabel('Visibility').selectOption('company')
    await sees('2 meetings')
    // The function is sent to the page as text and can't reach sampleId, so the finished ids go in
    // as an argument. Promise.all keeps the order of its input: five meetings, then the member
    // list, then the default.
    const refusals = await app.page.evaluate(
      ids =>
        Promise.all([
          ...ids.map(id => pellwyn.company.meeting(id)),
          pellwyn.company.members(),
          pellwyn.company.setMyDefault('executive'),
        ]),
      [304, 305, 306, 307, 399].map(sampleId),
    )
    // A call that is allowed turns into false here, so a leak shows up as false in the place of
    // the expected code. Meeting 304 gives 'forbidden', for example, and the unknown 399 gives
    // 'not_found'.
    expect(refusals.map(result => !result.ok && result.error)).toEqual([
      'forbidden',
      'restricted',
      'restricted',
      'protected',
      'not_found',
      'admin_only',
      'executive_role_only',
    ])
    expect(await app.page.getByTestId('sidebar-admin-home').count()).toBe(0)
  })

  test('sees the company’s meetings on the home screen with one search box, and the tabs while searching', async () => {
    await sidebar('meetings')
    const main = app.page.getByRole('main')
    const askBox = main.getByRole('textbox', { name: 'Ask about any meeting, person or project' })
    await main.getByRole('searchbox').fill('nothing like it')
    await sees('No meetings match your search.')
    await main.getByRole('radio', { name: 'Company' }).click()
    await main.getByLabel('Visibility').waitFor()
    // count() reads at once without waiting. The wait for the Visibility field above makes sure
    // that the company list is drawn before the two boxes are counted.
    expect([await main.getByRole('searchbox').count(), await askBox.count()]).toEqual([1, 0])
    await main.getByRole('radio', { name: 'My meetings' }).click()
    await main.getByRole('searchbox').fill('')
    await askBox.waitFor()
  })

  test('walks the directory and finds the way back', async () => {
    await sidebar('employees')
    // The query is in Japanese script and the button pressed next is in Latin letters, so a person
    // must be found by either form of the name.
    await app.page.getByRole('searchbox').fill('千葉')
    await sees('1 person')
    await button(/Ken Chiba/).click()
    await sees('I will send a revised quote next week.')
    await button('Sample Shipping').click()
    await sees('Some meetings on this deal are closed to you')
    await ask(/Ask anything about Sample Shipping/, 'budget')
    await sees('The price is above our budget')
    await button('Yuki Hara').last().click()
    await sees('Colleagues at the same company')
    // The walk went from the list to a person, a deal and another person, so three steps back pass
    // the deal, the first person and the list. Waiting for each heading keeps the next click from
    // landing on the page being left.
    for (const heading of [/^Sample Shipping/, /^Ken Chiba/, /^Employees/]) {
      await button('Back to Company').click()
      await app.page.getByRole('heading', { level: 1, name: heading }).waitFor()
    }
  })

  test('runs an agentic search', async () => {
    await sidebar('research')
    await button(/deals are at risk/).click()
    await sees('3 found')
    await sees('Searched 3 meetings')
  })

  test('chooses who may open a recording before, during and after it', async () => {
    await sidebar('meetings')
    await startButton().click()
    // 'Specific people' with nobody ticked is refused and the dialog stays open, so the next
    // choice is made in the same dialog.
    await dialog().getByLabel('Specific people').check()
    await dialog().getByRole('button', { name: 'Start meeting' }).click()
    await sees('Choose at least one colleague')
    await dialog().getByLabel('Whole company').check()
    await dialog().getByRole('button', { name: 'Start meeting' }).click()

    await button('Who can open: Whole company').click()
    await dialog().getByLabel('Specific people').check()
    await dialog().getByLabel('Ken Chiba').check()
    await button('Save').click()
    await sees('It applies as soon as the meeting reaches the cloud.')

    // Read while the meeting is still the store's current one, because the bridge calls below ask
    // by id.
    const id = await app.page.evaluate(() => __meetingStore.getState().meetingId ?? '')
    await button(/^Stop/).click()
    const stored = () => app.page.evaluate(id => pellwyn.company.visibility(id), id)
    const waiting = () => app.page.evaluate(id => pellwyn.company.pendingVisibility(id), id)
    // The choice made during the recording waits on this side until the meeting reaches the cloud.
    // It is read once straight after Stop, then polled until nothing is pending, and only then is
    // the stored value worth reading.
    expect(await waiting()).toMatchObject({ participants: [sampleId(103)] })
    await expect.poll(waiting).toBeNull()
    expect(await stored()).toMatchObject({ data: { participantUserIds: [sampleId(103)] } })
    // Picking people for one meeting must not change the default for new ones, which is 'company'
    // here.
    expect(await app.page.evaluate(() => pellwyn.company.myDefault())).toMatchObject({
      data: { visibility: 'company' },
    })

    await button('Specific people').click()
    // Only the first attempt is refused. The button is then looked up by its old name again, so
    // the label must have stayed or gone back before the second attempt succeeds.
    await setFault(app, { path: '/api/enterprise/meetings/:id/visibility', status: 403, times: 1 })
    await app.page.getByRole('menuitemradio', { name: /^Private/ }).click()
    await sees('Tavrine could not change the visibility.')
    await button('Specific people').click()
    await app.page.getByRole('menuitemradio', { name: /^Private/ }).click()
    await button('Private').waitFor()
    // There is no separate stored value for Private: it is 'participants' with an empty list. The
    // empty array matches only an empty array.
    expect(await stored()).toMatchObject({ data: { visibility: 'participants', participantUserIds: [] } })

    // The delay holds the request open long enough to see the button disabled while it still reads
    // 'Private'. The refusal must then leave that label in place.
    await setFault(app, {
      path: '/api/enterprise/meetings/:id/visibility',
      status: 429,
      delayMs: 700,
      times: 1,
    })
    await button('Private').click()
    await app.page.getByRole('menuitemradio', { name: /^Company/ }).click()
    await expect.poll(() => button('Private').isDisabled()).toBe(true)
    await sees('Tavrine could not change the visibility.')
    await button('Private').waitFor()
  })
})

describe('the owner', TIMEOUT, () => {
  // The limit is given again because the one on describe covers tests, not hooks.
  beforeAll(() => takeRole(app, 'owner'), 60_000)

  test('is led past every control by the tour', async () => {
    await sidebar('company')
    await button('Take the tour').click()
    const tour = app.page.getByTestId('company-tour')
    // The tour opens on step 1, so eleven clicks lead to step 12. The click after the loop reaches
    // step 13, which has Finish in place of Next.
    for (let step = 2; step <= 12; step++) {
      await button('Next').click()
      await sees(`Step ${step} of 13`)
      // four dim panels and the ring: the step found its control
      await expect.poll(() => tour.locator('> div').count()).toBe(5)
    }
    await button('Next').click()
    await button('Finish').click()
    await tour.waitFor({ state: 'detached' })
  })

  const aya = sampleId(104)
  /** The page shows a change before it is saved. */
  const savedAccess = async () => {
    // Gives false when the list can't be read and undefined when the member is missing. Neither
    // matches an object, so a poll simply tries again.
    const list = await app.page.evaluate(() => pellwyn.company.accessList())
    return list.ok && list.data.members.find(({ userId }) => userId === aya)
  }

  test('manages teams, members, invites and access, and the log records it', async () => {
    await tab('Teams')
    // Splitting a text at n occurrences gives n + 1 parts, hence the minus one: three requests in
    // the log make four parts and a result of 3.
    const overviewReads = async () =>
      (await (await app.control('requests')).text()).split('/enterprise/overview').length - 1
    // The existing team is written 'Sales', so the refusal shows that case is ignored. The next
    // call replaces the refused text in the field.
    await ask(/New team name/, 'sales')
    await sees('A team with that name already exists.')
    // Taken before the visits to Members, Access and the log, none of which may add to it.
    const readsBefore = await overviewReads()
    await ask(/New team name/, 'Support')
    await rowOf('Support').waitFor()

    await tab('Members')
    await app.page.getByLabel('Email').fill('new@example.com')
    await button('Send invite').click()
    await rowOf('new@example.com').getByRole('button', { name: 'Revoke' }).click()
    await dialog().getByRole('button', { name: 'Revoke' }).click()
    await sees('No pending invites.')
    await rowOf('Aya Doi').getByRole('button', { name: 'Edit' }).click()
    await dialog().getByLabel('Support').check()
    await button('Save').click()
    await sees('Sales, Support')

    await tab('Access')
    await app.page.getByLabel('Aya Doi').selectOption('teams_plus')
    await sees('Teams whose meetings this person can also read.')
    await expect.poll(savedAccess).toMatchObject({ level: 'teams_plus' })

    await tab('Audit log')
    await sees('access.set')
    await app.page.getByLabel('What').selectOption('team')
    // The list must hold exactly one entry, so the refused 'sales' left no trace and the change to
    // a member's teams is not filed under team.
    await expect
      .poll(() => app.page.getByRole('listitem').allInnerTexts())
      .toEqual([expect.stringContaining('team.create')])
    // what the overview shows is costly to work out, and asked for only there
    expect(await overviewReads()).toBe(readsBefore)
  })

  test('brings back nothing that another admin took away meanwhile', async () => {
    const requests = await (await app.control('requests')).json()
    const isOurs = ({ path }: { path: string }) => path.startsWith('/api/enterprise/')
    // Borrows the token of the newest company request, so that the direct calls act as the
    // signed-in owner. Older entries may carry one from before the role changed.
    const { authorization } = requests.findLast(isOurs).headers
    /** This window hears nothing of it. */
    const elsewhere = async (method: string, path: string, body: object) => {
      const url = `${app.services}/api/enterprise${path}`
      const answer = await fetch(url, { method, headers: { authorization }, body: JSON.stringify(body) })
      expect(answer.status).toBe(200)
    }

    await tab('Members')
    // The dialog is opened before the change from elsewhere, so it still holds the old teams.
    // Saving the new role must not write those back.
    await rowOf('Aya Doi').getByRole('button', { name: 'Edit' }).click()
    await elsewhere('PATCH', '/members', { userId: aya, teams: [{ teamId: PRODUCT, isLead: true }] })
    await dialog().getByLabel('Role').selectOption('lead')
    // This fault stays until it is cleared. The second Save follows without any new input, so the
    // dialog must have kept the chosen role.
    await setFault(app, { path: '/api/enterprise/members', status: 503 })
    await button('Save').click()
    await dialog()
      .getByText(/^Company is unavailable right now/)
      .waitFor()
    await setFault(app, null)
    await button('Save').click()
    await dialog().waitFor({ state: 'detached' })

    await tab('Access')
    await box('Sales').click()
    await expect.poll(savedAccess).toMatchObject({ extraTeamIds: [SALES] })
    // The poll above makes sure this window's own save has landed first. Sales is then removed
    // elsewhere, and ticking People must store People alone, though this page last knew of Sales.
    await elsewhere('PUT', '/access', { userId: aya, level: 'teams_plus', extraTeamIds: [] })
    await box('People').click()
    await expect.poll(savedAccess).toMatchObject({ extraTeamIds: [PEOPLE] })

    await tab('Settings')
    await box('Megumi Aoki').waitFor()
    await elsewhere('PATCH', '/policy', { emergency_access_user_ids: [] })
    // The holder shown on loading was removed elsewhere in the meantime, so the stored list must
    // end with the newly ticked person only.
    await box('Ken Chiba').click()
    await expect.poll(() => box('Ken Chiba').isEnabled()).toBe(true)

    await tab('Access')
    const defaults = { owner: 'all', admin: 'all', executive: 'all', lead: 'own', member: 'team_company' }
    await app.page.getByLabel('Team lead', { exact: true }).selectOption('team')
    await button('Save').click()
    await sees('Saved')
    await app.page.getByLabel('Member', { exact: true }).selectOption('team')
    // Elsewhere sets lead to 'own' after this window saved 'team' for it. The Save that follows
    // may change only the member default, so the result is these defaults with member 'team' and
    // lead still 'own'.
    await elsewhere('PUT', '/access/defaults', { defaults })
    await button('Save').click()
    await sees('Saved')

    const [members, access, policy] = await app.page.evaluate(() =>
      Promise.all([pellwyn.company.members(), pellwyn.company.accessList(), pellwyn.company.policy()]),
    )
    expect({
      member: members.ok && members.data.find(({ user_id }) => user_id === aya),
      access: access.ok && access.data.members.find(({ userId }) => userId === aya),
      defaults: access.ok && access.data.defaults,
      holders: policy.ok && policy.data.emergency_access_user_ids,
    }).toMatchObject({
      member: { role: 'lead', teams: [{ id: PRODUCT, is_lead: true }] },
      access: { extraTeamIds: [PEOPLE] },
      defaults: { ...defaults, member: 'team' },
      holders: [sampleId(103)],
    })
  })

  test('loses nothing that is chosen while a slow line saves', async () => {
    await tab('Access')
    // With each answer 300 ms late, the later boxes are pressed while earlier saves are still
    // running. The stored length is 4: People from the test before, plus these three.
    await setFault(app, { path: '/api/enterprise/access', delayMs: 300 })
    const teams = ['Sales', 'Product', 'Support']
    for (const name of teams) await pressByHand(box(name))
    expect(await Promise.all(teams.map(name => box(name).isChecked()))).toEqual([true, true, true])
    await expect.poll(savedAccess).toMatchObject({ extraTeamIds: { length: 4 } })

    await app.page.getByLabel('Team lead', { exact: true }).selectOption('team')
    await button('Save').click()
    // Chosen after Save was pressed, so that save doesn't cover it. Save must stay on offer and
    // the page must not claim 'Saved'.
    await app.page.getByLabel('Member', { exact: true }).selectOption('own')
    await expect.poll(() => button('Save').isEnabled()).toBe(true)
    expect(await app.page.getByText('Saved', { exact: true }).count()).toBe(0)

    await tab('Members')
    await rowOf('Aya Doi').getByRole('button', { name: 'Edit' }).click()
    // The save is not followed to its end here; what counts is that the fields lock while it is
    // under way.
    await setFault(app, { path: '/api/enterprise/members', silent: true })
    await button('Save').click()
    await expect.poll(() => dialog().getByLabel('Support').isDisabled()).toBe(true)
    await app.page.keyboard.press('Escape')
  })

  test('sees a refused setting come back, and only that one', async () => {
    await tab('Settings')
    const links = app.page.getByRole('switch', { name: 'Public share links' })
    const reminder = app.page.getByRole('switch', { name: 'Recording reminder' })
    await links.waitFor()
    // The late refusal leaves time to press the second switch while the first is still waiting. It
    // is used up by the first request, so the links switch has to be pressed first. Both start on:
    // links returns to on, the reminder stays off.
    await setFault(app, {
      path: '/api/enterprise/policy',
      status: 400,
      body: '{"error":"invalid_policy"}',
      delayMs: 700,
      times: 1,
    })
    await links.click()
    await reminder.click()
    await sees('That setting could not be saved.')
    await expect
      .poll(async () => [await links.isChecked(), await reminder.isChecked()])
      .toEqual([true, false])
  })

  test('decides an emergency request, adds a category and hands the company over', async () => {
    // No tab is opened first, because the page is still on Settings from the test before.
    await button('Approve').click()
    await button('End access').click()
    await sees('No emergency requests.')
    await button('Add a category').click()
    // A new category is added at the end, so its fields are the last ones.
    await app.page.getByLabel('Name in Japanese').last().fill('健康')
    await app.page.getByLabel('Name in English').last().fill('Health')
    await button('Save categories').click()
    await sees(/^Saved\.$/)
    await app.page.getByLabel('Choose a member').selectOption({ label: 'Tom Baker' })
    await button('Make owner').click()
    await dialog().getByRole('button', { name: 'Make owner' }).click()
    await sees('Only the owner can change this.')
  })

  test('meets no broken page when answers are nearly empty', async () => {
    // One body serves all the routes. It carries every list name at once, each with a null and a
    // bare object, so a route finds its own list whatever that is called.
    const lists = [
      'people',
      'roots',
      'contacts',
      'accounts',
      'meetings',
      'members',
      'teams',
      'invites',
      'rows',
      'deals',
      'grants',
      'topAccounts',
      'activity',
    ]
    const body = JSON.stringify(
      Object.fromEntries(lists.map(name => [name, [null, { id: 'x', title: null }]])),
    )
    const routes =
      'my-access meetings notifications teams deals people people/org-chart overview usage members members/invites members/invite access audit policy emergency'
    for (const route of routes.split(' '))
      await setFault(app, { path: `/api/enterprise/${route}`, status: 200, body })
    const pages = { 'admin-home': 'Admin home', company: 'Sample Company', employees: 'Employees' }
    for (const [entry, title] of Object.entries(pages)) {
      // Leaving for the meetings first makes sure the page is entered afresh, with the faults
      // already in place.
      await sidebar('meetings')
      await sidebar(entry)
      await app.page.getByRole('heading', { name: title, level: 1 }).waitFor()
      // all() takes the tabs that exist at this moment and doesn't wait, so the heading has to be
      // there before.
      for (const each of await app.page.getByRole('tab').all()) {
        await each.click()
        await expect.poll(() => app.page.getByRole('main').innerText()).not.toContain('Loading')
        // Besides leaked empty values, this catches raw text keys of the form company.word. on the
        // page.
        expect(await app.page.getByRole('main').innerText()).not.toMatch(
          /undefined|null|NaN|company\.[a-z]+\./,
        )
      }
    }
  })

  test('leaves nothing of the company to the next account', async () => {
    await sidebar('company')
    await app.page.evaluate(async () => {
      await pellwyn.auth.signOut()
      await pellwyn.auth.signUp('bob@example.com', 'another long password')
    })
    // The negative check below reads the page once, so the old account's entry must be gone and
    // the new home screen drawn before it.
    await app.page.getByTestId('sidebar-company').waitFor({ state: 'detached' })
    await startButton().waitFor()
    expect(await app.page.locator('body').innerText()).not.toMatch(/Company|Who can open/)
    // Asks the bridge as well, since a hidden sidebar entry alone would not show that the data is
    // refused.
    expect(await app.page.evaluate(() => pellwyn.company.people())).toMatchObject({ error: 'not_enterprise' })
  })
})
