export const citations = {
  line: 'Transcript line {n}',
  goToLine: 'Go to transcript line {n}',
}
