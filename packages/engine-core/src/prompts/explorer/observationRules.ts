/** How an agent keeps what it will need once the screen is gone. */
export const OBSERVATION_RULES = `- Before you leave or materially change a screen, call \`log_observation\`. An action answered with "observation_required" was not executed: call \`log_observation\`, then retry the same action once.
- \`decision="capture"\` saves compact, exact facts; \`decision="none"\` is for screens that you checked and that hold nothing durable. Never log raw snapshots, HTML, credentials or secrets.
- \`purpose="include_in_plan"\` is only for facts that the final draft test plan needs: future inputs, stable locators or labels, expected outcomes, fixed prices or amounts. Everything else (screen inventory, option lists, current state) is \`purpose="context_only"\`.
- When a fact has changed, log the new one and list the old exact fact in \`replaces\`.`;
