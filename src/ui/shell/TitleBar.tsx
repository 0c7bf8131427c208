import { getDesktopApi, sidebarVisibleAtom, useIsNarrowScreen, usePlatform } from '@zorvanta/platform';
import { useAtom } from 'jotai';
import { Minus, PanelLeft, PanelLeftDashed, Square, X } from 'lucide-react';
import { IconButton } from '../kit/Button.tsx';
import styles from './TitleBar.module.css';

interface TitleBarProps {
  /** The page has a sidebar, shown or hidden. */
  hasSidebar: boolean;
  /**
   * The window comes without the system's frame, so it is moved and closed with this bar. Waits for another shell:
   * Chromium's window has a frame.
   */
  frameless?: boolean;
}

export function TitleBar({ hasSidebar, frameless = false }: TitleBarProps) {
  const { service, capabilities } = usePlatform();
  const hasToggle = !useIsNarrowScreen() && hasSidebar;
  if (!capabilities.nativeWindowControls || (!frameless && !hasToggle)) return null;

  const system = frameless ? service.app.getPlatform() : undefined;
  return (
    <div className={styles.bar} data-system={system}>
      {hasToggle && <SidebarToggle />}
      {system === 'win32' && <WindowButtons />}
    </div>
  );
}

function SidebarToggle() {
  const [isVisible, setVisible] = useAtom(sidebarVisibleAtom);
  return (
    <IconButton
      size="sm"
      label={isVisible ? 'Hide sidebar' : 'Show sidebar'}
      onClick={() => setVisible(!isVisible)}
    >
      {isVisible ? <PanelLeft size={16} /> : <PanelLeftDashed size={16} />}
    </IconButton>
  );
}

function WindowButtons() {
  const controls = getDesktopApi()?.windowControls;
  return (
    <>
      <button type="button" title="Minimize" className={styles.control} onClick={() => controls?.minimize()}>
        <Minus size={14} />
      </button>
      <button type="button" title="Maximize" className={styles.control} onClick={() => controls?.maximize()}>
        <Square size={12} />
      </button>
      <button type="button" title="Close" className={styles.control} onClick={() => controls?.close()}>
        <X size={16} />
      </button>
    </>
  );
}
