/** Others run the same plans: reads from time to time what is in sight, and when the user is back. Gives what ends it. */
export function readAgain(read: () => void, periodMs: number): () => void {
  const readIfSeen = () => {
    if (document.visibilityState === 'visible') read();
  };
  const timer = setInterval(readIfSeen, periodMs);
  window.addEventListener('focus', readIfSeen);
  document.addEventListener('visibilitychange', readIfSeen);
  return () => {
    clearInterval(timer);
    window.removeEventListener('focus', readIfSeen);
    document.removeEventListener('visibilitychange', readIfSeen);
  };
}
