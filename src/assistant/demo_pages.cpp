#include "assistant/demo_pages.hpp"

namespace ravo::assistant {

const std::string_view kSnakePage = R"(<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Snake</title>
<style>
body { margin: 0; min-height: 100vh; display: flex; flex-direction: column; gap: 12px;
       align-items: center; justify-content: center; background: #111827; color: #e5e7eb;
       font: 16px system-ui, sans-serif; }
canvas { background: #1f2937; border-radius: 8px; }
</style>
</head>
<body>
<div id="status"></div>
<canvas id="board" width="400" height="400"></canvas>
<script>
const SIZE = 20, CELL = 20;
const TURNS = { ArrowLeft: [-1, 0], ArrowUp: [0, -1], ArrowRight: [1, 0], ArrowDown: [0, 1] };
const pen = document.getElementById("board").getContext("2d");
const line = document.getElementById("status");
let snake, food, heading, next, score, over;

function start() {
  snake = [[10, 10]];
  food = [15, 10];
  heading = next = TURNS.ArrowRight;
  score = 0;
  over = false;
}

const covers = ([x, y]) => snake.some((cell) => cell[0] === x && cell[1] === y);

function placeFood() {
  const free = [];
  for (let x = 0; x < SIZE; x++)
    for (let y = 0; y < SIZE; y++) if (!covers([x, y])) free.push([x, y]);
  food = free[Math.floor(Math.random() * free.length)];
  over = !food;
}

function step() {
  if (over) return;
  heading = next;
  const head = [snake[0][0] + heading[0], snake[0][1] + heading[1]];
  const eats = head[0] === food[0] && head[1] === food[1];
  if (!eats) snake.pop();
  over = head.some((place) => place < 0 || place >= SIZE) || covers(head);
  if (over) return;
  snake.unshift(head);
  if (!eats) return;
  score++;
  placeFood();
}

function draw() {
  pen.clearRect(0, 0, SIZE * CELL, SIZE * CELL);
  const fill = ([x, y], colour) => {
    pen.fillStyle = colour;
    pen.fillRect(x * CELL + 1, y * CELL + 1, CELL - 2, CELL - 2);
  };
  if (food) fill(food, "#f87171");
  snake.forEach((cell, i) => fill(cell, i ? "#34d399" : "#a7f3d0"));
  line.textContent = over
    ? `Game over ${score} · Space restart`
    : `Score: ${score} · ←→↑↓ · Space restart`;
}

document.addEventListener("keydown", (event) => {
  const turn = TURNS[event.key];
  if (turn && (turn[0] !== -heading[0] || turn[1] !== -heading[1])) next = turn;
  if (event.key === " " && over) start();
  if (turn || event.key === " ") event.preventDefault();
});
start();
draw();
setInterval(() => { step(); draw(); }, 120);
</script>
</body>
</html>
)";

const std::string_view kTetrisPage = R"(<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Tetris</title>
<style>
body { margin: 0; min-height: 100vh; display: flex; flex-direction: column; gap: 12px;
       align-items: center; justify-content: center; background: #111827; color: #e5e7eb;
       font: 16px system-ui, sans-serif; }
canvas { background: #1f2937; border-radius: 8px; }
</style>
</head>
<body>
<div id="status"></div>
<canvas id="board" width="200" height="400"></canvas>
<script>
const WIDTH = 10, HEIGHT = 20, CELL = 20;
const SHAPES = [
  { colour: "#22d3ee", rows: ["1111"] },
  { colour: "#facc15", rows: ["11", "11"] },
  { colour: "#c084fc", rows: ["010", "111"] },
  { colour: "#4ade80", rows: ["011", "110"] },
  { colour: "#f87171", rows: ["110", "011"] },
  { colour: "#60a5fa", rows: ["100", "111"] },
  { colour: "#fb923c", rows: ["001", "111"] },
];
const pen = document.getElementById("board").getContext("2d");
const line = document.getElementById("status");
let board, piece, score;

const emptyRow = () => Array(WIDTH).fill("");

function cells({ rows, x, y }) {
  const result = [];
  rows.forEach((row, dy) => [...row].forEach((set, dx) => {
    if (set === "1") result.push([x + dx, y + dy]);
  }));
  return result;
}

const fits = (piece) =>
  cells(piece).every(([x, y]) => x >= 0 && x < WIDTH && y < HEIGHT && !board[y][x]);

function start() {
  board = Array.from({ length: HEIGHT }, emptyRow);
  score = 0;
}

function enter() {
  piece = { ...SHAPES[Math.floor(Math.random() * SHAPES.length)], x: 3, y: 0 };
  if (!fits(piece)) start();
}

function tryTo(change) {
  const moved = { ...piece, ...change };
  if (!fits(moved)) return false;
  piece = moved;
  return true;
}

function drop() {
  if (tryTo({ y: piece.y + 1 })) return true;
  for (const [x, y] of cells(piece)) board[y][x] = piece.colour;
  board = board.filter((row) => row.includes(""));
  while (board.length < HEIGHT) board.unshift(emptyRow());
  score += 10;
  enter();
  return false;
}

// Clockwise: the columns, each read from below, become the rows.
const rotated = (rows) =>
  [...rows[0]].map((_, column) => rows.map((row) => row[column]).reverse().join(""));

function draw() {
  pen.clearRect(0, 0, WIDTH * CELL, HEIGHT * CELL);
  const fill = (x, y, colour) => {
    pen.fillStyle = colour;
    pen.fillRect(x * CELL + 1, y * CELL + 1, CELL - 2, CELL - 2);
  };
  board.forEach((row, y) => row.forEach((colour, x) => colour && fill(x, y, colour)));
  for (const [x, y] of cells(piece)) fill(x, y, piece.colour);
  line.textContent = `Score: ${score} · ←→ move · ↑ rotate · ↓ soft · Space hard`;
}

const KEYS = {
  ArrowLeft: () => tryTo({ x: piece.x - 1 }),
  ArrowRight: () => tryTo({ x: piece.x + 1 }),
  ArrowUp: () => tryTo({ rows: rotated(piece.rows) }),
  ArrowDown: drop,
  " ": () => { while (drop()); },
};
document.addEventListener("keydown", (event) => {
  if (!KEYS[event.key]) return;
  event.preventDefault();
  KEYS[event.key]();
  draw();
});
start();
enter();
draw();
setInterval(() => { drop(); draw(); }, 500);
</script>
</body>
</html>
)";

}  // namespace ravo::assistant
