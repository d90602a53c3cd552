import { errorMessage } from '../app/shared/errors';

/** Reads the command line. Prints the help, and ends, if that is asked for or something is wrong. */
export function readArguments<Options extends { help?: boolean }>(
  read: () => Options,
  help: string,
): Options {
  try {
    const options = read();
    if (!options.help) return options;
    console.log(help);
    process.exit();
  } catch (error) {
    console.error(`${errorMessage(error, 'Unknown option.')}\n\n${help}`);
    process.exit(1);
  }
}
