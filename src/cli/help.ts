/** The usage text. */
export const HELP = `kelvane-cmd - the Kelvane command line (the same grammar as kelvane-wren-cmd)

  list                          List available devices
  version | info                Versions; USB mode, HW identifier and family
  capabilities show | legend    What a device can do, or what the words mean
  features show | save          Features and their state; keep them in the device
  features set --<switch>=on|off [--slicing=<length>] [--antennadelay=<ns>] [--save]
                                switches: keepcrcerrors keepcrc32 disablea disableb inline
                                loopback timestamps syncts autonega autonegb
  saved show                    Features, filters and DPI as saved (applied at the next boot)
  portstatus | statistics       Link of both ports; their frame counters
  timing [status] | timing save What the timing board says; keep its configuration
  timing config [--ppscomp <ns>] [--tssource none|system|gps|rtc] [--waitforsync on|off]
                [--forcepps on|off] [--ppsoutput on|off] [--portAts|--portBts capture|ingress|egress]
  typefilter show | set <mask> | save
                                The packet type filter as the whole 64-bit mask
  filter record show | set <hex> [--enable on|off]
                                The field filter as its 64-byte record
  rawframe show | on | off      Frames with their preamble and FCS
  mode show | set --mode capture|generator
  speedmode show | set [--port A|B] <1g|10g>
  update --firmware <file> | --sw <image> | --hw <image> [--restart]
                                Update the firmware; the device runs it after a restart
  recovery status | boot <image>
                                A board waiting in the USB boot loader
  typerecord show | set <0xNNNN> --yes
  sfpeeprom read|write|probe|password|fixchecksums [--port A|B] [--page 0|1] [--offset n]
            [--length n] [--hex <bytes>] [--file <a0.bin>] [--write [--yes]]
  microburst status [--clear] | summary | sources [--interval s | --back n] | events [--last n]
             | enable | disable   [--port A|B]
  mirror start | stop | get --file <out.pcapng> [--seconds n]
  metadata set [--comment t] [--hardware t] [--application t] [--clock t] [--porta t] [--portb t]
  tunnel show [--port A|B]      The device's own tunnel endpoint and cut, with counters
  tunnel endpoint --port A|B <ip>|off [--vlan n]
  tunnel cut --port A|B [--offset n] [--rules off=hex,...] [--drop-others] [--keep-arp]
             [--header <hex>] | --off
  tunnel serve --a <ip/prefix> [--b <ip/prefix>] [--vlan-a n] [--seconds n]
                                A port as a tunnel endpoint (ARP, ping, tunnel detection) until Ctrl-C
  pktgen load --file <json|-> | --config <gen.json> [--port A|B]
                                Load a frame list (hex bytes, gapWords, port) or a generator file;
                                all frames leave by --port, else each by its port in the file
  pktgen update --file <json> [--port A|B]
                                The same for the gaps and ports of the loaded list alone
  pktgen send --frames <n> [--gap <words>] [--salvos <n>] [--rate <salvos per second>]
                                Fire salvos, paced here, waiting for each to drain
  pktgen serve --file <json> [--port A|B] [--ceiling <fastest %>]
                                Hold the device open and take orders on stdin
                                (rate/shape/start/salvo/stop/status/quit) - the only
                                way to change rate without a hole every time
  pktgen shape --file <json> [--port A|B] --percent <n> [--jitter <n>]
                                Re-aim the loaded list at a share of the link,
                                random gaps with --jitter; writes the ports anew, as load does
  pktgen profile show | set --shape off|flat|random|sweep|triangle|square [--from n] [--to n]
                 [--every s] [--jitter words] [--words] [--bytes n] [--swing even|lo-hi] [--run lo-hi]
  pktgen pps [on|off] [--lead <ns>]   Runs aligned on the GPS or external PPS
  pktgen route [A|B|perframe|<n>]
  pktgen start [--frames <n>] [--gap <words>] | pktgen stop | pktgen status
                                status counts anew after 4,294,967,296 frames
                                (pktgen10g is the same command)
  diag reg read <address> [--length n] | reg write <address> <hex> --yes
  diag tunnel read <preamble> [--length n] | tunnel write <preamble> <hex> --yes
  diag gtdrp --port A|B <address> [<value> --yes]
  diag rgmii show | set --port A|B|both --flags <n> [--release] --yes
  diag boardsetup <value> <mask> --yes
  diag flash erase --sw|--hw --yes
  diag portmap | eyescan start [--port] [--prescale n] [--fine] [--line] [--column] [--vstep n] | abort
  diag streamblocks --file <out> [--seconds n]
  selftest [--only <id,id>]     Run the self test; exit code 1 if a round fails
  restart | reset               Restart the device
  wireshark status | install [extcap|dissector|plugin] | update [...] | uninstall [...]
                                The Wireshark pieces of the Home screen; no piece = all of them
  capturestate                  Is a capture running - the Manager's, Wireshark's, anyone's - and what it has seen
  speed | capture | phy | sfp   Read one part of the device and print it
  power | cablediag             (add --json for the same as data)

  -d, --device <MAC|n>          Which device (defaults to the first)
  -p, --port <A|B>              Which port, where a command takes one
      --json                    Machine-readable output
      --yes                     Confirm a write that cannot be undone
  Exit code 0 when it worked, 1 when the device refused or has no such thing.
`;
