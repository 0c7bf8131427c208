import { useParams } from 'react-router';
import { ChatTabsHost } from './ChatTabsHost.tsx';

export function ChatRoutePage() {
  const { projectId = '' } = useParams();
  // Another project's chats are another page, not a change of this one.
  return <ChatTabsHost key={projectId} projectId={projectId} />;
}
