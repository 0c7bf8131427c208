import { Terminal } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { canRunFromCli } from './cliCommand.ts';
import { RunFromCliModal, type RunFromCliProps } from './RunFromCliModal.tsx';

/** For whoever runs plans from a terminal. Nothing where that is not possible. */
export function RunFromCli(props: RunFromCliProps) {
  const [isOpen, setOpen] = useState(false);
  if (!canRunFromCli()) return null;
  return (
    <>
      <IconButton label="Run from CLI" onClick={() => setOpen(true)}>
        <Terminal size={16} />
      </IconButton>
      {isOpen && <RunFromCliModal {...props} onClose={() => setOpen(false)} />}
    </>
  );
}
