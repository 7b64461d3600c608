/**
 * English wording for naming a speaker, by hand or from a recognized voice; `{name}` is plain text
 * here.
 */
export const roster = {
  speakerName: 'Speaker name',
  rename: 'Click to name this speaker',
  soundsLike: 'Sounds like {name}?',
  soundsLikeTitle: 'Name this speaker from their recognized voice',
}
