/*
 * Shows why the test should run on the user's machine, along with the command for it. Nothing is
 * started from here: the user copies the command and runs it in a terminal.
 */
import { Check, Copy } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { Panel } from '../../kit/Panel.tsx';
import { useCopy } from '../../kit/useCopy.ts';
import styles from './OwnMachineFallbackPanel.module.css';

export interface OwnMachineFallbackPanelProps {
  offer: { reasonHumanReadable: string; cliCommand: string };
}

/** The same test from the user's own machine, which reaches what the managed engine cannot. */
export function OwnMachineFallbackPanel({ offer }: OwnMachineFallbackPanelProps) {
  // The hook gets the same string that the `pre` block shows, so what is copied matches what is
  // read. `isCopied` switches the button's icon and label together.
  const { isCopied, copy } = useCopy(offer.cliCommand);
  return (
    <Panel className={styles.panel}>
      <h3 className={styles.title}>Next step: run this test from your own machine</h3>
      <p>{offer.reasonHumanReadable}</p>
      <pre className={styles.command}>{offer.cliCommand}</pre>
      <p className={styles.note}>
        This runs the same test from your own network, which can reach hosts the managed engine cannot.
      </p>
      <Button
        variant="primary"
        icon={isCopied ? <Check size={16} /> : <Copy size={16} />}
        className={styles.copy}
        onClick={copy}
      >
        {isCopied ? 'Copied' : 'Copy command'}
      </Button>
    </Panel>
  );
}
