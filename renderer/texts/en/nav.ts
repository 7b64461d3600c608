/**
 * Labels four navigation targets with fixed words; none has a slot to fill.
 */
export const nav = {
  home: 'Home',
  meetings: 'Meetings',
  contacts: 'Contacts',
  chat: 'Chat',
}
