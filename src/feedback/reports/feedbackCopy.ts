import { t } from '#/i18n/messages';

export const FEEDBACK_COPY = {
  hubLabel: 'Feedback',
  hubSublabel: 'Send feedback, see your reports and vote on ideas.',
  entryLabel: 'Send feedback',
  entrySublabel: 'Report a problem, suggest an idea or ask a question.',
  reportsLabel: 'My reports',
  reportsSublabel: 'See what happened to what you sent.',
  formTitle: 'Send feedback',
  titleLabel: 'Title',
  titlePlaceholder: 'Short summary',
  detailsLabel: 'Details',
  detailsPlaceholder: {
    bug: 'What happened? What did you expect?',
    idea: 'What would you like, and why?',
    get question() {
      return t('What do you want to know?');
    },
  },
  platformLabel: 'Platform',
  platformThis: 'This device only',
  platformAll: 'All platforms',
  platformPick: 'Pick',
  moreLabel: 'More',
  creditLabel: 'Name for the thank-you in release notes (optional)',
  creditPlaceholder: 'For example your Reddit or Discord name',
  contactLabel: 'Email for a reply (optional)',
  contactHelp: 'Only used to reply to you.',
  screenshotAdd: 'Add a screenshot',
  screenshotRemove: 'Remove screenshot',
  diagnosticsLabel: 'Attach diagnostics',
  diagnosticsHelp: 'Helps us find the problem.',
  whatWeSend: 'What we send',
  whatWeSendBody:
    "App version, Android version, device model, language, the screen you were on, this run's error report id and the last steps the app took (no titles, links, addons or account details). Without diagnostics we only send the app version and platform.",
  send: 'Send',
  sending: 'Sending...',
  thanks: "Thanks, it's in.",
  thanksSub: "You'll see the answer in My reports.",
  rateLimited: 'Too many reports right now, please try again later.',
  offline: "Couldn't reach Kinzo. Your text is kept, try again in a moment.",
  reportProblem: 'Report a problem',
  reportsEmpty: "You haven't sent anything yet.",
  reportsFailed: "Couldn't load the latest status. Showing what this phone remembers.",
  dismiss: 'OK',
  done: 'Done',
  open: 'Open My reports',
};

export function feedbackHubItems(boardAvailable: boolean): ('send' | 'reports' | 'board')[] {
  return boardAvailable ? ['send', 'reports', 'board'] : ['send', 'reports'];
}
