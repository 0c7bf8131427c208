export const START_PAGE_TEXTS = {
  urlPrompt: 'Enter a URL to start testing.',
  intentHeading: 'How would you like to start?',
  primary: { title: 'Specific task', caption: 'Tell the agent what to test.' },
  secondary: { title: 'Auto-discover', caption: 'Agent explores and proposes a test plan.' },
  textareaLabel: 'What should the agent do? e.g. Sign up with Google then add a board.',
  submit: 'Start testing',
  noPlaceForPasswords: 'Only Zorvanta Desktop can keep a password for an address. Leave it out here.',
  backLink: '← Change URL',
} as const;
