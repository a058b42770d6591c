import { spawn } from 'node:child_process'
import type { ShellCommand, ShellResult, StartedShell } from './shell.ts'

/**
 * Starting a program from Node takes several times as long as a quick command runs. This small program, in a language that
 * nearly every system has, starts them in a fraction of that. A request is "run ID", the sizes of its parts in bytes, a
 * line end, and the parts: the folder, the command, and variables as in "NAME=VALUE". Or it is "TERM ID" or "KILL ID", for a
 * command with all that it started. The answer to each command is "ID STATUS BYTES BYTES", a line end, and the end of what
 * it wrote to either output.
 */
const SERVER = String.raw`
my ($most, $requests, %run, %ended) = (1048576, '');
pipe my $woken, my $wake;
$SIG{CHLD} = sub { syswrite $wake, '.' };
$SIG{PIPE} = sub { };
sub answer {
  my ($text, $at) = (shift, 0);
  while ($at < length $text) {
    my $written = syswrite STDOUT, $text, length($text) - $at, $at;
    # A command that ends meanwhile interrupts it (EINTR).
    return if !defined $written && $! != 4;
    $at += $written || 0;
  }
}
sub start {
  my ($id, $folder, $command, @variables) = @_;
  pipe my $out, my $to_out;
  pipe my $err, my $to_err;
  my $pid = fork;
  return answer("$id none 0 0\n") unless defined $pid;
  if (!$pid) {
    setpgrp 0, 0;
    open STDIN, '<', '/dev/null';
    open STDOUT, '>&', $to_out;
    open STDERR, '>&', $to_err;
    /^([^=]*)=(.*)/s and $ENV{$1} = $2 for @variables;
    chdir $folder and exec '/bin/sh', '-c', $command;
    exit 127;
  }
  setpgrp $pid, $pid;
  $run{$id} = { pid => $pid, from => [$out, $err], text => ['', ''] };
}
sub end {
  my ($signal, $id) = @_;
  my $pid = $run{$id} ? $run{$id}{pid} : $ended{$id} or return;
  kill $signal, -$pid;
  if ($signal eq 'TERM') { $ended{$id} = $pid }
  else {
    delete $ended{$id};
    # What has left the group may hold the output open for ever.
    $run{$id}{given_up} = 1 if $run{$id};
  }
}
answer("ready\n");
for (;;) {
  my $ready = '';
  vec($ready, $_, 1) = 1 for 0, fileno $woken, map { map { fileno $_ } grep { $_ } @{$_->{from}} } values %run;
  next if select($ready, undef, undef, undef) < 1;
  if (vec $ready, 0, 1) {
    last unless sysread STDIN, $requests, 65536, length $requests;
    while ($requests =~ /^(\w+) (\d+)([ \d]*)\n/) {
      my ($what, $id, $at, @sizes) = ($1, $2, $+[0], split ' ', $3);
      my $end = $at;
      $end += $_ for @sizes;
      last if length $requests < $end;
      my @parts = map { $at += $_; substr $requests, $at - $_, $_ } @sizes;
      $requests = substr $requests, $end;
      $what eq 'run' ? start($id, @parts) : end($what, $id);
    }
  }
  if (vec $ready, fileno $woken, 1) {
    sysread $woken, my $signals, 64;
    while ((my $pid = waitpid -1, 1) > 0) {
      $_->{pid} == $pid and $_->{status} = $? for values %run;
    }
  }
  for my $id (keys %run) {
    my ($from, $text) = @{$run{$id}}{'from', 'text'};
    for (0, 1) {
      next unless $from->[$_] && vec $ready, fileno $from->[$_], 1;
      $from->[$_] = undef unless sysread $from->[$_], $text->[$_], 65536, length $text->[$_];
      $text->[$_] = substr $text->[$_], -$most if length $text->[$_] > 2 * $most;
    }
    next unless defined $run{$id}{status} && ($run{$id}{given_up} || !grep { $_ } @$from);
    my @last = map { length $_ > $most ? substr $_, -$most : $_ } @$text;
    answer(join ' ', $id, $run{$id}{status}, length $last[0], length($last[1]) . "\n$last[0]$last[1]");
    delete $run{$id};
  }
}
# The backend has ended, and what ran for it ends, too.
my @left = map { -$_ } values %ended, map { $_->{pid} } values %run;
kill 'TERM', @left;
for (1 .. 20) {
  1 while waitpid(-1, 1) > 0;
  last unless @left && kill 0, @left;
  select undef, undef, undef, 0.1;
}
kill 'KILL', @left;
`

type Settle = (result: ShellResult | Error) => void

/** The connection to that program. */
export class ShellServer {
  /** Whether it runs on this system at all. */
  readonly isThere: Promise<boolean>
  private readonly child = spawn('perl', ['-e', SERVER], {
    // A command finds no terminal that it could ask.
    detached: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  private readonly waiting = new Map<string, Settle>()
  private received: Buffer = Buffer.alloc(0)
  private lastId = 0

  constructor(onEnd: () => void) {
    const { child, waiting } = this
    this.isThere = new Promise(resolve => {
      const end = () => {
        resolve(false)
        onEnd()
        for (const settle of waiting.values()) settle(new Error('The command was interrupted.'))
        waiting.clear()
      }
      child.once('error', end).once('close', end)
      child.stdin.on('error', () => {})
      child.stdout.once('data', () => {
        resolve(true)
        child.stdout.on('data', (chunk: Buffer) => this.take(chunk))
      })
    })
  }

  readonly start = ({ command, cwd, env = {} }: ShellCommand): StartedShell => {
    const id = String(++this.lastId)
    const done = new Promise<ShellResult>((resolve, reject) => {
      this.waiting.set(id, result => (result instanceof Error ? reject(result) : resolve(result)))
    })
    this.ask('run', id, [cwd, command, ...Object.entries(env).map(([name, value]) => `${name}=${value}`)])
    return { done, signal: name => this.ask(name.slice(3), id) }
  }
  close(): void {
    this.child.stdin.end()
  }

  private ask(what: string, id: string, parts: readonly string[] = []): void {
    const head = [what, id, ...parts.map(part => Buffer.byteLength(part))].join(' ')
    this.child.stdin.write(`${head}\n${parts.join('')}`)
  }
  private take(chunk: Buffer): void {
    this.received = this.received.length ? Buffer.concat([this.received, chunk]) : chunk
    for (;;) {
      const head = this.received.indexOf('\n')
      if (head < 0) return
      const [id = '', status, ...sizes] = this.received.toString('latin1', 0, head).split(' ')
      const middle = head + 1 + Number(sizes[0])
      const end = middle + Number(sizes[1])
      if (this.received.length < end) return
      const text = {
        stdout: this.received.toString('utf8', head + 1, middle),
        stderr: this.received.toString('utf8', middle, end),
      }
      this.received = this.received.subarray(end)
      const settle = this.waiting.get(id)
      this.waiting.delete(id)
      if (status === 'none') settle?.(new Error('No further program can be started.'))
      // The lower half names the signal that ended it.
      else settle?.({ ...text, exitCode: Number(status) & 127 ? null : Number(status) >> 8 })
    }
  }
}
