/**
 * Explains how synced meetings are encrypted and words the switch to and from zero-access
 * encryption. Turning it on runs from the zaExplain texts through the recovery code to
 * zaDoneTitle; turning it off has its own zaOff set. Outcomes must not be mixed up: zaFailed says
 * encryption is still off, zaOffFailed that it is still on, and zaUnconfirmed claims neither,
 * because the answer was lost. zaOtherCode tells the user that the code just seen is void, so
 * showing zaAlreadyOn instead would leave them keeping a useless code. stdStatus_local drops the
 * promise of help with a forgotten password. zaOffEnterprise contains {org} twice, and both need
 * filling.
 */
export const keyModes = {
  stdRetryTitle: 'Your meetings are safe',
  stdRetryBody:
    'Tavrine could not connect to open your meetings on this computer. Nothing was changed. Check your internet connection and try again.',
  stdRetry: 'Try again',
  stdRetrying: 'Trying again…',
  mismatchTitle: 'Tavrine stopped to protect your meetings',
  mismatchBody:
    'Something on this computer does not match your account, so Tavrine left everything as it was. Sign out and sign back in. If this keeps happening, contact support.',
  stdStatus:
    'The synced copies of your meetings are encrypted. The meeting folders on this computer are not. If you forget your password, Tavrine can help you get back in.',
  stdStatus_local:
    'The synced copies of your meetings are encrypted. The meeting folders on this computer are not.',
  stdMigrationDone: 'All synced copies of your meetings are encrypted.',
  zaStatusOn:
    'Zero-access encryption is on. Only you can open the synced copies of your meetings. The meeting folders on this computer are not encrypted.',
  zaSwitchTitle: 'Zero-access encryption',
  zaSwitchDesc:
    'Turn this on if you want to be the only one who can open the synced copies of your meetings. Tavrine can then no longer help you get back in, so you will save a recovery code.',
  zaSwitchOffDesc: 'Turn this off and Tavrine can help you get back in after a forgotten password.',
  zaTurnOn: 'Turn on',
  zaTurnOff: 'Turn off',
  zaExplainTitle: 'Turn on zero-access encryption?',
  zaExplainBody:
    'Right now Tavrine keeps an encrypted backup, so your meetings still open after a password reset or on a new computer. Zero-access encryption deletes that backup, and only you can open the synced copies. You will get a recovery code to save. Never lose it: there may be no other way to open your meetings, and Tavrine cannot help. This applies from the moment you turn it on.',
  zaExplainContinue: 'Continue',
  zaCancel: 'Cancel',
  zaCodeTitle: 'Save your recovery code',
  zaCodeBody:
    'This code opens your meetings on a new computer or after a forgotten password. Tavrine cannot recover it for you. Save it somewhere safe. You will see it only once.',
  zaSaving: 'Turning on zero-access encryption…',
  zaDoneTitle: 'Zero-access encryption is on',
  zaDoneBody:
    'Only you can open the synced copies of your meetings now. Keep your recovery code somewhere safe.',
  zaClose: 'Done',
  zaFailed:
    'Zero-access encryption is still off. Your meetings are safe and nothing was deleted. Try again in a moment.',
  zaFailedMismatch:
    'Tavrine stopped because something on this computer does not match your account. Your account stayed as it was.',
  zaInterrupted:
    'Last time, turning on zero-access encryption stopped partway, so your account stayed as it was. Every meeting is safe. You can turn it on again.',
  zaOffConfirmTitle: 'Turn off zero-access encryption?',
  zaOffConfirmBody:
    'Tavrine will keep an encrypted backup, so you can get back in after a forgotten password or on a new computer. Your recovery code keeps working.',
  zaOffEnterprise:
    'You are in {org}. Meetings you already recorded stay private to you. New meetings follow your sharing choice in {org}.',
  zaOffConfirm: 'Turn off',
  zaOffWorking: 'Turning off…',
  zaOffClosing: 'Your meetings are being made private first. With many meetings, this takes a few minutes.',
  zaOffDone:
    'Zero-access encryption is off. Tavrine can now help you get back in after a forgotten password.',
  zaOffFailed:
    'Zero-access encryption is still on, and your account stayed as it was. Try again in a moment.',
  checking: 'Checking how your meetings are protected…',
  notChecked: 'Tavrine could not check how your meetings are protected. Check your internet connection.',
  zaAlreadyOn: 'Zero-access encryption is already on. It was turned on from another device.',
  zaOtherCode:
    'Another device was faster at turning on zero-access encryption. The recovery code that you just saw is not in use: keep the one from that device.',
  zaUnconfirmed:
    'The connection broke before Tavrine heard whether the change was made. Your meetings are safe. Open Settings again to see what applies.',
  zaTryAgain: 'Try again',
}
