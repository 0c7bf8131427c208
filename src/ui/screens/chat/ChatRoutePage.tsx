import { useLocation, useParams } from 'react-router';
import { ChatTabsHost } from './ChatTabsHost.tsx';

export function ChatRoutePage() {
  const { projectId = '' } = useParams();
  const { state } = useLocation();
  // Another project's chats are another page, not a change of this one.
  return <ChatTabsHost key={projectId} projectId={projectId} initialMessage={state?.initialMessage} />;
}
