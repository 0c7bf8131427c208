/*
 * Asks whether to notify when tasks complete, and passes the answer on to the given
 * `notifications` object. It does not hide itself: the parent has to stop drawing it once
 * `markPromptShown` is called.
 */
import { Bell } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Panel } from '../../kit/Panel.tsx';
import styles from './NotificationPrompt.module.css';

export interface NotificationPromptProps {
  notifications: {
    requestPermission: () => Promise<string>;
    setPreferences: (preferences: { enabled: boolean }) => void;
    /** The user has answered; it is not asked again. */
    markPromptShown: () => void;
  };
}

export function NotificationPrompt({ notifications }: NotificationPromptProps) {
  const [isAsking, setIsAsking] = useState(false);
  // Both buttons are locked while the browser's question is open. Only "granted" switches the
  // preference on; any other answer leaves it as it was. The `finally` marks the prompt as
  // answered even if the request rejects.
  const enable = async () => {
    setIsAsking(true);
    try {
      const answer = await notifications.requestPermission();
      if (answer === 'granted') notifications.setPreferences({ enabled: true });
    } finally {
      notifications.markPromptShown();
    }
  };
  return (
    <Panel className={styles.prompt}>
      <Bell size={16} />
      <span className={styles.question}>Notify when tasks complete?</span>
      <div className={styles.buttons}>
        <Button size="sm" variant="ghost" disabled={isAsking} onClick={notifications.markPromptShown}>
          Not now
        </Button>
        <Button size="sm" disabled={isAsking} onClick={enable}>
          {isAsking ? 'Enabling…' : 'Yes'}
        </Button>
      </div>
    </Panel>
  );
}
