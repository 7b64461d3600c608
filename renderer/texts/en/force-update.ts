/**
 * Words a required update from download to restart, with ways out when the download is slow or
 * fails. Progress comes in two forms whose units are already in the text, so the slots take bare
 * numbers: {percent} as 40 gives “Downloading update… 40%”, and {done} as 12 with {total} as 80
 * gives “12 MB of 80 MB”.
 */
export const forceUpdate = {
  title: 'Update required',
  downloading: 'Downloading update… {percent}%',
  downloadingMb: 'Downloading update… {done} MB of {total} MB',
  ready: 'Update {version} downloaded and ready to install.',
  restart: 'Restart & install',
  tryAgain: 'Try again',
  continueAnyway: 'Continue without updating',
  stalled: 'The download stalled. Retrying automatically (attempt {attempt} of {max}).',
  slow: 'This is taking longer than usual. You can keep using Tavrine in the meantime.',
  installsOnQuit:
    'The download keeps going in the background and the update installs the next time you quit Tavrine.',
  error:
    'Could not download the update automatically. Try again, download it manually, or keep using your current version for now.',
  openDownloadPage: 'Open download page',
}
