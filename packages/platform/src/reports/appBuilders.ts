/** Where applications live that were made with an app builder. A name also stands for all names below it. */
const DOMAINS: Record<string, readonly string[]> = {
  v0: ['v0.app', 'v0.dev'],
  bolt: ['bolt.new', 'bolt.host'],
  lovable: ['lovable.app', 'lovable.dev'],
  replit: ['replit.app', 'replit.dev', 'repl.co'],
  vercel: ['vercel.app'],
};

/** The builder's name, or "none". */
export function classifyAppBuilderHost(url: string): string {
  const host = URL.parse(url)?.hostname;
  const isAt = (domain: string) => host === domain || host?.endsWith(`.${domain}`);
  return Object.keys(DOMAINS).find(name => DOMAINS[name]?.some(isAt)) ?? 'none';
}
