// Plays what was recorded from the picker's cursor on, and moves the cursor along.
import { AudioPlayer } from "../../../model/dropAudio/audioPlayer.ts";
import type { AudioTimeline } from "../../../model/dropAudio/audioTimeline.ts";
import type { DropTimePicker } from "../../anchorPanels/dropTime/dropTimePicker.ts";

export class Playback {
  readonly timeline: AudioTimeline;
  private readonly picker: DropTimePicker;
  private readonly heard: (t: number) => void;
  private readonly player: AudioPlayer;
  private frame = 0;

  /** `heard`: the moment that sounds now, on each frame. */
  constructor(timeline: AudioTimeline, picker: DropTimePicker, heard: (t: number) => void) {
    this.timeline = timeline;
    this.picker = picker;
    this.heard = heard;
    this.player = new AudioPlayer(timeline, () => this.rest());
  }

  toggle(from: number): void {
    if (this.player.isPlaying) {
      this.rest();
      return;
    }
    void this.player.play(from);
    this.picker.setPlaying(true);
    this.follow();
  }

  /** The user looks elsewhere: it goes on from there. */
  seek(t: number): void {
    if (this.player.isPlaying) void this.player.play(t);
  }

  private follow(): void {
    this.frame = requestAnimationFrame(() => {
      const { isPlaying, position } = this.player;
      if (!isPlaying) return;
      if (position !== null) this.heard(position);
      this.follow();
    });
  }

  /** Silent until it is played again. */
  rest(): void {
    this.player.stop();
    cancelAnimationFrame(this.frame);
    this.picker.setPlaying(false);
  }

  close(): void {
    this.player.close();
    this.rest();
  }
}
