/** What bubblewrap says where ordinary users may open no namespaces, or none with rights inside. */
const refusals = /new namespace|setting up uid map|loopback: Failed RTM_/;

/** What is to be done about a sandbox that failed with this text. Nothing when it has another reason. */
export function namespaceAdvice(text: string): string | undefined {
  if (!refusals.test(text)) return undefined;
  return (
    'this system lets ordinary users open no namespaces, which the sandbox is made of. An administrator can allow it ' +
    'with "sysctl kernel.apparmor_restrict_unprivileged_userns=0" on Ubuntu, or else with ' +
    '"sysctl kernel.unprivileged_userns_clone=1".'
  );
}
