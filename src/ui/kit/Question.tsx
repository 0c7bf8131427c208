import { lazy, Suspense } from 'react';
import type { QuestionProps } from './QuestionDialog.tsx';

// The window opens sooner without the code of dialogs.
const QuestionDialog = lazy(() =>
  import('./QuestionDialog.tsx').then(module => ({ default: module.QuestionDialog })),
);

export const Question = (props: QuestionProps) => (
  <Suspense>
    <QuestionDialog {...props} />
  </Suspense>
);
