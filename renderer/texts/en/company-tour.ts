/** The company tour: its buttons, then a title and a body for each card. */
export const tour = {
  step: 'Step {n} of {total}',
  next: 'Next',
  back: 'Back',
  done: 'Finish',
  later: 'Skip for now',
  never: 'Do not show again',
  replay: 'Take the tour',
  welcome: {
    title: 'Welcome to {org} on Tavrine',
    body: 'Your role is {role}. {guide} This short tour shows every company feature you can use. It takes about two minutes.',
  },
  accessStart: {
    title: 'Who can open each meeting',
    body: 'Before you start a meeting, choose who in {org} can open it: Private, specific people, your team, executives only, or the whole company. Tavrine remembers your choice, and you can change it during or after the meeting.',
  },
  scope: {
    title: 'Your meetings and the company’s',
    body: 'Switch between your own meetings and every company meeting you are allowed to open.',
  },
  company: {
    title: 'Company chat',
    body: 'Ask a question across every meeting you can open in {org}. Answers link to the exact moment in each meeting.',
  },
  myAccess: {
    title: 'What you can see',
    body: 'My access shows how much you read, why, and what your role opens. Ask an admin if something you need is out of reach.',
  },
  notices: {
    title: 'Notices',
    body: 'Alerts and emergency access notices arrive here. If anyone ever opens one of your meetings under emergency access, you hear about it here.',
  },
  employees: {
    title: 'Employees',
    body: 'Everyone at {org}, by team and on an org chart. Open a person to see the meetings you share with them.',
  },
  contacts: {
    title: 'Contacts and companies',
    body: 'My contacts holds your own people. Contacts and Companies are the company directory, built from meetings shared with the company.',
  },
  agentic: {
    title: 'Agentic search',
    body: 'For bigger questions, Tavrine searches every meeting you can open step by step and shows its work.',
  },
  adminHome: {
    title: 'Admin home',
    body: 'Activity across {org}, your recent meetings, deals, emergency access and the audit log, at a glance.',
  },
  members: {
    title: 'People and roles',
    body: 'Add people by email, see pending links, set roles and teams, and decide how much each person reads on the Access tab. What each role can do is explained on the Members tab.',
  },
  settings: {
    title: 'Company settings',
    body: 'Default sharing, public links, recording reminder, retention, restricted categories, encryption and emergency access all live in Settings.',
  },
  finish: {
    title: 'You are all set',
    body: 'Start a meeting whenever you are ready. You can take this tour again from the Company page.',
  },
}
