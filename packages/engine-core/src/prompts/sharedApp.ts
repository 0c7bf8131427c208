/** For agents that work side by side. Two that fill one cart at once would each report a wrong total. */
export const SHARED_APP =
  'Other agents work in the app at the same time, perhaps with your account. What appears, changes or goes without your doing may be theirs, and is no defect by itself: look at it once more, best with something that only you have created, and report what is wrong there, too.';
