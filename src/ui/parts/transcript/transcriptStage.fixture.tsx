// A page with nothing but a transcript, for measurements and screenshots.
import { type ChatActivity, IDLE } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import '../../kit/base.css';
import { ChatTranscript } from './ChatTranscript.tsx';
import { discoveryChat, longChat, sampleChat } from './recordedChat.fixture.ts';
import type { TranscriptHost } from './transcriptContext.ts';

export interface StageProps {
  messages: readonly ChatMessage[];
  activity?: ChatActivity;
  host?: TranscriptHost;
}

/**
 * One object for all renders: a literal as the default value would be a new host each time, and
 * look like a change to whatever compares it.
 */
const NO_HOST: TranscriptHost = {};

/** Loads screenshots on demand, as a chat page does. */
export function TranscriptStage({ messages, activity = IDLE, host = NO_HOST }: StageProps) {
  const [screenshots, setScreenshots] = useState<Record<string, string>>({});
  const load = async (steps: ChatMessage[]) => {
    const urls = await Promise.all(steps.map(async step => [step.id, await drawScreenshot(step)]));
    // Calls can overlap, so this adds to the newest state rather than to the one the call began
    // with. What is known comes last: a picture already shown keeps its address.
    setScreenshots(known => ({ ...Object.fromEntries(urls), ...known }));
  };
  return (
    <ChatTranscript
      messages={messages}
      activity={activity}
      host={host}
      screenshots={screenshots}
      onScreenshotsNeeded={load}
    />
  );
}

async function drawScreenshot({ id, actionArgs }: ChatMessage): Promise<string> {
  const canvas = new OffscreenCanvas(640, 400);
  const pen = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  // Halves all that follows: the drawing is laid out on 1280 by 800 and fills the canvas of 640 by
  // 400.
  pen.scale(0.5, 0.5);
  // Needs ids like those of ChatRecorder, a letter and a number. Neighbours get distinct colours:
  // m1 has hue 47, m2 has 94, and m8 has 376 − 360 = 16.
  pen.fillStyle = `hsl(${(Number(id.slice(1)) * 47) % 360} 40% 88%)`;
  pen.fillRect(0, 0, 1280, 800);
  pen.fillStyle = 'white';
  for (let row = 0; row < 4; row++) pen.fillRect(80, 200 + row * 140, 1120, 110);
  pen.fillStyle = 'black';
  pen.font = '48px sans-serif';
  pen.fillText(String(actionArgs?.intent), 80, 120);
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg' }));
}

export class Stage {
  #root: Root | undefined;
  #chat = longChat(0);

  /** Shows a chat at once, as if it were opened. */
  openLongChat(turnCount: number): void {
    this.#chat = longChat(turnCount);
    // A new root drops the state of the components, such as loaded screenshots, so the chat is
    // mounted from nothing and not updated.
    this.close();
    this.#show({});
  }

  openSampleChat(props: Partial<StageProps>, chat: 'sample' | 'discovery' = 'sample'): void {
    this.#chat = chat === 'sample' ? sampleChat() : discoveryChat();
    this.close();
    this.#show(props);
  }

  /**
   * Keeps the root, so React updates the transcript that is open. Props given to openSampleChat
   * are not kept: activity and host go back to their defaults.
   */
  addAnswer(): void {
    this.#chat.answer('One more thing: the footer has a dead link.');
    this.#show({});
  }

  close(): void {
    // Has to come before createRoot, as a container can hold only one root at a time.
    this.#root?.unmount();
    this.#root = createRoot(document.getElementById('root') as HTMLElement);
  }

  #show(props: Partial<StageProps>): void {
    const { messages } = this.#chat;
    // Drawn by the time the method returns, so a measurement around the call includes the
    // rendering. The recorder adds to one and the same array; the copy lets React see a change.
    flushSync(() => this.#root?.render(<TranscriptStage messages={[...messages]} {...props} />));
  }
}

declare global {
  interface Window {
    transcriptStage: Stage;
  }
}

window.transcriptStage = new Stage();
